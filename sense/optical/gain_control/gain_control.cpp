#include "sense/optical/gain_control/gain_control.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "kernel/crash.h"
#include "sense/optical/arbiter.h"
#include "sense/optical/gain_control/arbitration.h"
#include "sense/optical/gain_control/channel.h"
#include "sense/optical/gain_control/checks.h"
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
u32 manual_clients;  // a bit for each client, see agc_set_manual_adjustment()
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

// Returns whether the LED's light exceeds the noise so far that even a weak pulse is clear. Algorithms that do not
// measure the pulse have no limit for the noise. For them, the result is false.
// Not inlined: otherwise, agc_step() would save more registers for each frame.
[[gnu::noinline]] bool is_pulse_clear(const AgcChannel& channel) {
  constexpr float kEnough = 0.25f;  // share of the quality that gain control tries to reach
  for (u32 i = 0; i < AgcChannel::kPhotodiodeCount; ++i) {
    if (!channel.is_photodiode_tuned(i)) continue;
    const auto scaled = [gain = agc_gain_from_code(channel.gains[i])](float value) {
      return hw_arbiter_scale_adc(static_cast<s32>(value), gain, 1);
    };
    const auto [dark, light] = channel.averages[i];
    float quality;
    te_quolla_get_pd_sum_bf(channel, i, channel.rate_class, channel.gains[i], &quality, scaled(light),
                            scaled(dark));
    if (quality < kEnough || std::isinf(noise_limit(channel.settings[i], channel.rate_class))) return false;
  }
  return true;
}

// In strong daylight, gain control selects low gains that do not suit normal light, but nothing saturates then. So this
// notices when the daylight at a measurement has become much weaker since the latest adjustment.
struct StrongLight {
  float strongest = 0;  // the most daylight since the latest adjustment
  u32 weak_time = 0;    // in the unit of `AgcChannel::time`

  // Must be called for each frame. Returns whether the daylight was strong, but has been weak for some time. Each
  // adjustment interrupts the heart rate. While the pulse is clear, short stays in the shade therefore do not count.
  bool has_ended(const AgcChannel& channel, const OpticalSample& sample) {
    constexpr u32 kSecond = 256;
    constexpr u32 kInterval = kSecond / 4;  // short enough to notice the sunlight in each swing of the arm
    constexpr AgcSettings kUsual = agc_tuned_settings(0, 0, 0);
    constexpr float kStrong =  // more daylight than the highest gain allows
        static_cast<float>(kUsual.dark_limit) / 100 * kPhotodiodeRange / agc_gain_from_code(kUsual.max_gain);
    if (channel.state != kAgcSettled || !channel.tuned) {
      *this = {};
      return false;
    }
    if (channel.time % kInterval) return false;
    if (!optical_meas_type_active(sample.type)) return false;  // modulated light contains no daylight
    float daylight = 0;
    for (u32 i = 0; i < AgcChannel::kPhotodiodeCount; ++i)
      if (channel.is_photodiode_tuned(i))
        daylight = std::max(daylight, channel.averages[i].dark / agc_gain_from_code(channel.gains[i]));
    strongest = std::max(strongest, daylight);
    weak_time = strongest > kStrong && daylight < strongest / 2 ? weak_time + kInterval : 0;
    return weak_time > 30 * kSecond || (weak_time > 5 * kSecond && !is_pulse_clear(channel));
  }
};
StrongLight strong_lights[kAgcMeasurementCount];

u32 highest_priority_client(u32 measurement) {
  u32 leader = kAgcClientCount;
  for (u32 client = 0; client < kAgcClientCount; ++client)
    if (active_clients >> client & 1 && agc_client_uses_measurement(client, measurement) &&
        agc_client_priority(client) < agc_client_priority(leader))
      leader = client;
  return leader;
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
  const u32 bit = 1u << client;
  manual_clients = on ? manual_clients | bit : manual_clients & ~bit;
}
u16 optical_shared_sample_rate() { return agreement.rate(); }
std::span<AgcChannel> agc_channels() { return channels; }
u32 agc_unsettled_measurement_mask() { return settling; }

// Samples of the same measurement are adjacent. If a photodiode is saturated for one second, or again and again, its
// measurement is adjusted again: the previous adjustment may have taken place in the dark or while the watch was not
// worn. It is also adjusted when the strong light has ended.
void agc_step(std::span<const OpticalSample> samples, std::span<const u16> codes, u64 time) {
  u32 unsuitable = 0;  // a bit for each client whose settings do not suit the light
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
    update_settling(channel);
    const bool is_saturated = channel.overexposure_score > kOverexposureWeight * own.rate;
    if (!is_saturated && !strong_lights[measurement].has_ended(channel, own.all[0])) continue;
    if (const u32 leader = highest_priority_client(measurement); leader < kAgcClientCount)
      unsuitable |= 1u << leader;
  }
  if (agreement.step(channels, time))
    for (const AgcChannel& channel : channels) update_settling(channel);
  for (u32 rest = unsuitable & ~manual_clients; rest; rest &= rest - 1)
    agc_client_enable(std::countr_zero(rest), 1);
}

void agc_channels_hold(bool hold) { agreement.hold(channels, hold); }
void agc_channels_set_state(AgcChannelState state) { agreement.set_state(channels, state); }
bool agc_channels_in_state(AgcChannelState state) { return agreement.are_all_in_state(channels, state); }
void agc_channels_sync_rate(const u8* measurements, u32 count) {
  u64 listed = 0;
  for (const u8 measurement : std::span(measurements, count)) listed |= u64{1} << measurement;
  agreement.select_highest_rate(listed, channels);
}
