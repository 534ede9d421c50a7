#include "sense/optical/gain_control/gain_control.h"

#include "kernel/crash.h"
#include "sense/optical/arbiter.h"
#include "sense/optical/gain_control/arbitration.h"
#include "sense/optical/gain_control/channel.h"
#include "sense/optical/gain_control/common_rate_selector.h"
#include "sense/optical/gain_control/generation.h"
#include "sense/optical/gain_control/model.h"
#include "sense/optical/reports.h"
#include "sense/optical/settings.h"
#include "sense/platform/timebase.h"

void (*agc_table_hook)(const AgcTableRecord& record);

namespace {
AgcChannel channels[kAgcMeasurementCount];
u32 active_clients;
u32 settling;
CommonSampleRateSelector agreement;

void update_settling(const AgcChannel& channel) {
  const u32 bit = channel.measurement < 32 ? 1u << channel.measurement : 0;
  settling = channel.state == kAgcSettled ? settling & ~bit : settling | bit;
}

// Loads the settings from the table, grouped by measurement.
void load_measurement_settings() {
  u64 used = 0;
  for (const AgcSampleSettings& entry : agc_arbitrated_settings()) used |= u64{1} << entry.code / 4;
  for (u32 measurement = 0; measurement < kAgcMeasurementCount; ++measurement) {
    if (!(used >> measurement & 1)) continue;
    AgcChannel& channel = channels[measurement];
    channel.measurement = static_cast<u8>(measurement);
    channel.uses = 0;
    for (const AgcSampleSettings& entry : agc_arbitrated_settings()) {
      if (entry.code / 4u != measurement) continue;
      channel.settings[entry.code % 4] = entry.settings;
      channel.uses |= static_cast<u8>(1 << entry.code % 4);
    }
    channel.load();
    update_settling(channel);
  }
}

void report_settled(AgcChannel& channel, u64 time) {
  static u16 number;
  struct [[gnu::packed]] {
    u8 report = 0x48;
    u16 number;
    u8 tag;
    u64 time;
    u16 measurement, milliseconds;
    u8 current, gains[4], passed;
    u8 rate_class, rate_classes, reserved[4] = {};
    u32 clients;
  } const report{.number = number++,
                 .tag = optical_settings.report_tag,
                 .time = time,
                 .measurement = channel.measurement,
                 .milliseconds = static_cast<u16>(u64{channel.settling_ticks} * 1000 / sensing_second),
                 .current = channel.current,
                 .gains = {channel.gains[0], channel.gains[1], channel.gains[2], channel.gains[3]},
                 .passed = channel.passed,
                 .rate_class = channel.rate_class,
                 .rate_classes = channel.rate_classes,
                 .clients = active_clients};
  static_assert(sizeof report == 32);
  channel.is_reported = true;
  optical_report_send(&report, sizeof report);
}

// If no client uses a measurement, its LED must be off and its gains must have the usual value. Another measurement in
// the same slot of the chip may have left other settings.
void reset_slot(u32 measurement, const AgcSamples& samples) {
  constexpr u32 kDefaultGain = 0;  // a code, see kAgcGainFactors
  if (samples.all[0].current) hw_arbiter_slot_flag(measurement, 0);
  for (std::size_t i = 0; i < samples.all.size(); ++i)
    if (samples.all[i].gain != agc_gain_from_code(kDefaultGain))
      hw_arbiter_set_gain(measurement, samples.codes[i] % 4u, kDefaultGain);
}
}  // namespace

void agc_client_enable(u32 client, u32 on) {
  if (client >= kAgcClientCount) KSQ_abort("[AGC] Invalid client params");
  const u32 bit = 1u << client;
  const bool was_on = active_clients & bit;
  active_clients = on ? active_clients | bit : active_clients & ~bit;
  AgcClientEvent change = kClientLeft;
  if (on) change = was_on ? kClientReenabled : kClientJoined;
  agc_arbitrate(client, change, active_clients);
  load_measurement_settings();
  agreement.begin(channels);
  if (agc_table_hook)
    for (const AgcSampleSettings& entry : agc_arbitrated_settings())
      agc_table_hook({active_clients, static_cast<u8>(client), on != 0, entry.code, entry.settings});
  const auto [measurements, clients, brightness, follower, followed] = kAgcHardwareTraits;
  if (on && !was_on && followed & bit && active_clients >> follower & 1) agc_client_enable(follower, 1);
}

u32 agc_active_client_mask() { return active_clients; }
void agc_set_manual_adjustment(u32 client, bool on) {
  for (u32 measurement = 0; measurement < kAgcMeasurementCount; ++measurement)
    if (agc_client_uses_measurement(client, measurement)) channels[measurement].is_manual = on;
}
u16 optical_shared_sample_rate() { return agreement.rate(); }
std::span<AgcChannel> agc_channels() { return channels; }
u32 agc_unsettled_measurement_mask() { return settling; }

// Samples of the same measurement are adjacent. A measurement is adjusted again when its settings no longer suit the
// light: the previous adjustment may have taken place in the dark, in sunlight, or while the watch was not worn.
void agc_step(std::span<const OpticalSample> samples, std::span<const u16> codes, u64 time) {
  for (std::size_t first = 0, end; first < codes.size(); first = end) {
    const u32 measurement = codes[first] / 4u;
    for (end = first + 1; end < codes.size() && codes[end] / 4u == measurement;) ++end;
    AgcChannel& channel = channels[measurement];
    const AgcSamples own{samples.subspan(first, end - first), codes.subspan(first, end - first),
                         samples[first].rate};
    if (!channel.uses) {
      reset_slot(measurement, own);
      continue;
    }
    channel.last_time = time;
    agc_channel_step(channel, own);
    if (channel.is_settled && !channel.is_reported) report_settled(channel, time);
    if (agc_must_readjust(channel, own)) {
      channel.load();
      agreement.begin(channels);
    }
    update_settling(channel);
  }
  if (agreement.step(channels, time))
    for (const AgcChannel& channel : channels) update_settling(channel);
}

void agc_channels_hold(bool hold) { agreement.hold(channels, hold); }
void agc_channels_set_state(AgcChannelState state) { agreement.set_state(channels, state); }
bool agc_channels_in_state(AgcChannelState state) { return agreement.are_all_in_state(channels, state); }
void agc_channels_sync_rate(const u8* measurements, u32 count) {
  u64 listed = 0;
  for (const u8 measurement : std::span(measurements, count)) listed |= u64{1} << measurement;
  agreement.select_highest_rate(listed, channels);
}
