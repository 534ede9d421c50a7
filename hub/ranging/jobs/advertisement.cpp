#include "hub/ranging/jobs/advertisement.h"

#include "hub/ranging/log.h"

// Returns when a responder has to start. Ranging starts relative to the advertisement on the first channel. The
// responder may have received the advertisement on a later channel, so the time between the channels is subtracted.
std::optional<u64> computeResponderTiming(RhuneSupervisorDelegate& delegate,
                                          const RhuneAdvertisementEvent& event) {
  constexpr u8 kFirstChannel = 37, kLastChannel = 39;
  // `kBetweenChannels` in microseconds; `kDelay` in ticks of the radio.
  constexpr u64 kBetweenChannels = 700, kDelay = 710'400;
  if (event.channel < kFirstChannel || event.channel > kLastChannel) {
    RHUNE_ERROR("Invalid BT channel: %d", event.channel);
    return {};
  }
  const u64 offset = kBetweenChannels * (event.channel - kFirstChannel);
  if (event.time < offset) {
    RHUNE_ERROR("Time conv failed: timeOfAdvRxUSec too small %llu.", to_long_long(event.time));
    return {};
  }
  u64 ticks;
  if (delegate.b_to_a_time(RangingClock::bluetooth, RangingClock::radio, event.time - offset, ticks))
    return ticks + kDelay;
  RHUNE_ERROR("Responder time conversion failed.");
  return {};
}

std::optional<u64> compute_initiator_timing(RhuneSupervisorDelegate& delegate,
                                            const RhuneAdvertisementEvent& event) {
  constexpr u64 kDelay = 768'000;  // in ticks of the radio
  u64 ticks;
  if (!delegate.b_to_a_time(RangingClock::bluetooth, RangingClock::radio, event.time, ticks)) return {};
  return ticks + kDelay;
}

bool sendScheduleUAPCommand(RhuneSupervisorDelegate& delegate, RhuneServiceHandle& radio,
                            const RhuneAdvertisementEvent& event, u16 session) {
  const auto start = compute_initiator_timing(delegate, event);
  if (!start) {
    RHUNE_ERROR("Initiator time conversion failed.");
    return false;
  }
  const struct [[gnu::packed]] {
    u32 header = radio_message(kRadioCommand, kUpdateSharedSession);
    u16 session;
    u64 start;
  } command{.session = session, .start = *start};
  return radio.send_if_allowed(command, "sendScheduleUAPCommand") == IoStatus::ok;
}

bool sendScheduleGRUAPCommand(RhuneServiceHandle& radio, u16 session, u8 parameter, u64 start) {
  const struct [[gnu::packed]] {
    u32 header = radio_message(kRadioCommand, kUpdateGeneralizedSession);
    u16 session;
    u8 parameter;
    u64 start;
  } command{.session = session, .parameter = parameter, .start = start};
  return radio.send_if_allowed(command, "sendScheduleGRUAPCommand") == IoStatus::ok;
}
