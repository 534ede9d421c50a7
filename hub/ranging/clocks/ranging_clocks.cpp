#include "hub/ranging/clocks/ranging_clocks.h"

#include <cmath>
#include <utility>

#include "hub/ranging/log.h"

void RangingClocks::init(RunLoop& run_loop, void (*on_timeout)(void* context), void* context) {
  on_timeout_ = on_timeout;
  context_ = context;
  bluetooth_timeout_.init<&RangingClocks::_onBluetoothTimeSyncTimeout>(this);
  run_loop.addEventSource(bluetooth_timeout_);
}

bool RangingClocks::b_to_a_time(RangingClock from, RangingClock to, u64 time, u64& result) const {
  const auto is_known = [](RangingClock clock) {
    return clock >= RangingClock::radio && clock <= RangingClock::hub;
  };
  if (!is_known(from) || !is_known(to)) return false;
  if ((from == RangingClock::radio) == (to == RangingClock::radio)) {
    result = time;
    return true;
  }
  return from == RangingClock::radio ? hub_.a_to_b_time(time, result) : hub_.b_to_a_time(time, result);
}

bool RangingClocks::isTimeConversionReady() const {
  u64 time;
  return b_to_a_time(RangingClock::hub, RangingClock::radio, HMX_get_time(), time);
}

bool RangingClocks::convertTimeRequest(const ConvertTimeCommandPacket& request,
                                       TimeConversionResult& result) const {
  const auto scaled = [](RangingClock clock, u64 time, double factor) {
    return clock == RangingClock::radio ? static_cast<u64>(std::round(static_cast<double>(time) * factor))
                                        : time;
  };
  u64 converted;
  if (!b_to_a_time(request.from, request.to, scaled(request.from, request.time, kRadioTicksPerMicrosecond),
                   converted))
    return false;
  result = {request.from, request.to, request.time,
            scaled(request.to, converted, 1 / kRadioTicksPerMicrosecond)};
  constexpr const char* kNames[] = {"U", "R", "B", "A"};
  RHUNE_DEBUG("#time-convert Conversion result: %llu (%s) to %llu (%s)", to_long_long(result.given),
              kNames[static_cast<u32>(request.from)], to_long_long(result.result),
              kNames[static_cast<u32>(request.to)]);
  return true;
}

void RangingClocks::add_hub_time_pair(u64 radio, u64 hub) {
  last_radio_time_ = radio;
  hub_.addTimeSyncEvent(radio, hub);
}

std::optional<RangingClocks::RadioBluetoothTimePair> RangingClocks::add_radio_time(u64 ticks) {
  _setPendingRadioTime(pending_.radio, ticks);
  return pop_time_pair();
}

std::optional<RangingClocks::RadioBluetoothTimePair> RangingClocks::add_bluetooth_time(u64 microseconds) {
  constexpr u64 kTimeout = 3'000'000;
  bluetooth_timeout_.signal_after(kTimeout);
  _setPendingRadioTime(pending_.bluetooth, microseconds);
  return pop_time_pair();
}

void RangingClocks::_setPendingRadioTime(ClockState& side, u64 value) {
  side = {value, HMX_get_time(), true};
}

// Returns whether the two times belong to the same event. If not, removes the older time, because it can no longer
// match any other.
bool RangingClocks::_isPendingPairMatched(PendingTimePair& pair) {
  constexpr u64 kMaxApart = 200'000;
  if (!pair.radio.is_set || !pair.bluetooth.is_set) return false;
  const bool is_radio_older = pair.radio.arrival < pair.bluetooth.arrival;
  ClockState &older = is_radio_older ? pair.radio : pair.bluetooth,
             &newer = is_radio_older ? pair.bluetooth : pair.radio;
  const bool is_match = newer.arrival - older.arrival <= kMaxApart;
  if (!is_match) older = {};
  return is_match;
}

std::optional<RangingClocks::RadioBluetoothTimePair> RangingClocks::pop_time_pair() {
  if (!_isPendingPairMatched(pending_)) return {};
  const PendingTimePair pair = std::exchange(pending_, {});
  return RadioBluetoothTimePair{pair.radio.value, pair.bluetooth.value};
}

void RangingClocks::_onBluetoothTimeSyncTimeout() {
  bluetooth_.clear();
  pending_ = {};
  on_timeout_(context_);
}

void RangingClocks::clear() {
  hub_.clear();
  bluetooth_.clear();
  pending_ = {};
}

void RangingClocks::set_verbose_logging(bool on) {
  hub_.set_verbose_logging(on);
  bluetooth_.set_verbose_logging(on);
}
