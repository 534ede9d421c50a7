#include "sense/variants/second_generation/optical/gain_monitor.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "kernel/crash.h"
#include "sense/optical/gain_control/gain_control.h"
#include "sense/optical/gain_control/generation.h"
#include "sense/optical/reports.h"
#include "sense/optical/settings.h"
#include "sense/variants/second_generation/heart_rate/faults.h"
#include "sense/variants/second_generation/optical/gain_records.h"
#include "sense/variants/second_generation/optical/request_keys.h"

bool GainMonitor::is_due(u32 frequency) {
  constexpr u32 kUnitsPerSecond = 256;
  is_on = 1;
  elapsed += kUnitsPerSecond / frequency;
  if (elapsed < kUnitsPerSecond) return false;
  elapsed = 0;
  return true;
}

bool GainMonitor::update(const GainComparison& comparison) {
  constexpr u16 kPowerTimeout = 47, kTimeout = 32;
  const auto count = [](u16& checks, bool hit) { checks = hit ? static_cast<u16>(checks + 1) : u16{0}; };
  count(power_checks, comparison.power > 1.15f);
  count(changed_checks, comparison.differs);
  count(light_checks, comparison.light > 1.1f);
  if (power_checks <= kPowerTimeout && changed_checks < kTimeout && light_checks < kTimeout) return false;
  if (retunings != 0xFFFF) ++retunings;
  return true;
}

u32 requested_frame_rate(u64 key) {
  constexpr u64 kIdleKeys = u64{1} << 32 | u64{1} << 38;
  const u32 frequency = max_requested_frame_rate(
      key, kHeartRateFrequencyBits | kSkinContactFrequencyBits | kPimboFrequencyBits);
  if (!frequency && key && !(key & kIdleKeys))
    KSQ_abort("[HW Arbiter] Invalid freq key while getting beat freq");
  return frequency;
}

namespace {
GainMonitor watches[2];

// Returns the current that a measurement and its LED consume, in milliamperes.
float led_power(u32 measurement, u32 current, u32 rate_class) {
  constexpr float kMilliamperes = 0.7f, kForEach = 0.013875f, kGreen = 0.0005795f, kOther = 0.000366f;
  const float share = te_quolla_get_optical_led_wl(measurement) == kGreenLight ? kGreen : kOther;
  return (kForEach + share * static_cast<float>(current) * kMilliamperes) *
         static_cast<float>(agc_rate_from_index(rate_class));
}

// The light and the LED current for which a measurement's best current was last calculated. While they stay the same,
// the calculation is not repeated.
struct GainInputs {
  float dark, light;
  u8 current;
} last_inputs[kAgcMeasurementCount];

bool is_light_unchanged(const AgcChannel& channel) {
  constexpr float kTolerance = 0.02f;
  const auto& [dark, light] = channel.averages[std::countr_zero(channel.uses)];
  GainInputs& last = last_inputs[channel.measurement];
  const auto is_near = [](float a, float b) { return std::abs(a - b) <= kTolerance * std::abs(b); };
  if (is_near(dark, last.dark) && is_near(light, last.light) && channel.current == last.current) return true;
  last = {dark, light, channel.current};
  return false;
}

GainComparison compare_gains(u32 client) {
  GainComparison comparison;
  float wanted_power = 0, power = 0;
  for (AgcChannel& channel : agc_channels()) {
    if (channel.state != kAgcSettled || !channel.ready ||
        !agc_client_uses_measurement(client, channel.measurement))
      continue;
    if (!is_light_unchanged(channel)) agc_led_currents(channel);
    const AgcChannel::FoundSettings& wanted = channel.found;
    const u32 rate_class = std::min<u32>(wanted.rate_class, AgcChannel::kNoRateClass - 1);
    wanted_power += led_power(channel.measurement, wanted.current, rate_class);
    power += led_power(channel.measurement, channel.current, channel.rate_class);
    comparison.light =
        std::max(comparison.light, static_cast<float>(wanted.current) / std::max<float>(channel.current, 1));
    comparison.differs |= wanted.rate_class != channel.rate_class;
    for (u32 sub = 0; sub < AgcChannel::kPhotodiodeCount; ++sub)
      comparison.differs |= channel.is_photodiode_tuned(sub) && wanted.gains[sub] != channel.gains[sub];
  }
  if (power > 0) comparison.power = wanted_power / power;
  return comparison;
}

void report(const GainMonitor& watch) {
  static u16 number;
  struct [[gnu::packed]] {
    u8 report = 0x49;
    u16 number;
    u8 tag;
    u8 watch[sizeof(GainMonitor)];
  } report{.number = number++, .tag = optical_settings.report_tag, .watch = {}};
  static_assert(sizeof report == 34);
  std::memcpy(report.watch, &watch, sizeof watch);
  optical_report_send(&report, sizeof report);
}
}  // namespace

void monitor_gains(u64 key) {
  const u32 frequency = requested_frame_rate(key);
  if (!frequency) return;
  const u32 clients[] = {kAgcHardwareTraits.followed, 1u << kAgcHardwareTraits.follower};
  for (u32 i = 0; i < std::size(clients); ++i) {
    GainMonitor& watch = watches[i];
    const u32 active = agc_active_client_mask() & clients[i];
    if (!active) continue;
    const u32 client = static_cast<u32>(std::countr_zero(active));
    if (!optical_mode_fault_free(agc_unsettled_measurement_mask(), client)) {
      watch.clear();
      continue;
    }
    if (!watch.is_due(frequency)) continue;
    const GainComparison comparison = compare_gains(client);
    const bool must_retune = watch.update(comparison);
    record_gain_comparison(watch, comparison);
    if (!must_retune) continue;
    agc_client_enable(client, 1);
    report(watch);
    watch.clear();
  }
}
