#include "sense/optical/gain_control/channel.h"

#include <algorithm>
#include <cmath>

#include "sense/optical/arbiter.h"
#include "sense/optical/gain_control/checks.h"
#include "sense/optical/gain_control/generation.h"
#include "sense/platform/timebase.h"

namespace {
u8 first_gain(u32 measurement, u32 sub) {
  constexpr u8 kHigh = 5;
  const bool is_near = te_quolla_pd_near_led(measurement, sub);
  if (agc_measurement(measurement).is_slow) return is_near;
  return te_quolla_get_optical_led_wl(measurement) <= kRedLight && !is_near ? kHigh : 0;
}

constexpr s32 kMaxValue = 0x7F'FFFF;  // largest value of a photodiode
bool is_overrun(const OpticalSample& sample) {
  return std::max(lit_value(sample), dark_value(sample)) >= kMaxValue;
}

// What a frame shows about the channel's gains and lamp current.
struct InForce {
  bool changes = true;  // whether the chip uses those that were changed last
  bool others = true;   // whether the chip uses the others
  bool is_good;         // whether the frame's samples are valid
};
// Compares the frame's gains and lamp current with those of the channel. If they differ, sends the channel's values to
// the chip again. The chip marks samples of a saturated photodiode as faulty, but they are evaluated nevertheless,
// since they show that there is too much light.
InForce compare(const AgcChannel& channel, const AgcSamples& samples) {
  const u16 status = is_overrun(samples.all[0]) ? 0 : samples.all[0].flags & ~kSampleClipped;
  InForce in_force{.is_good = status == 0};
  for (u32 i = 0; i < samples.all.size(); ++i) {
    const u32 sub = samples.keys[i] % 4u, wanted = agc_gain(channel.gains[sub]);
    if (samples.all[i].gain == wanted && !status) continue;
    hw_arbiter_slot_gain(channel.measurement, sub, agc_gain_code(wanted));
    (channel.gain_changed[sub] ? in_force.changes : in_force.others) = false;
  }
  if (channel.current != samples.all[0].current || status) {
    hw_arbiter_slot_flag(channel.measurement, channel.current);
    (channel.current_changed ? in_force.changes : in_force.others) = false;
  }
  return in_force;
}

// Only green measurements have a common rate (rate_agreement.h). The others take the best rate that they have found.
bool waits_for_common_rate(const AgcChannel& channel) {
  return !agc_single_led(channel.rate_classes) &&
         te_quolla_get_optical_led_wl(channel.measurement) == kGreenLight;
}

void apply_found(AgcChannel& channel) {
  for (u32 sub = 0; sub < AgcChannel::kSubs; ++sub) {
    if (!channel.tunes(sub)) continue;
    channel.gain_changed[sub] = true;
    channel.gains[sub] = channel.found.gains[sub];
  }
  channel.rate_class = channel.found.rate_class;
  channel.current_changed = true;
  channel.current = channel.found.current;
  agc_clear_averages(channel);
}

void track(AgcChannel& channel, const AgcSamples& samples) {
  const u32 unit = samples.rate ? 256 / samples.rate : 0;
  const double share = 0.01 * unit;
  for (u32 i = 0; i < samples.all.size(); ++i) {
    const u32 sub = samples.keys[i] % 4u;
    if (!channel.tunes(sub)) continue;
    const OpticalSample& sample = samples.all[i];
    AgcChannel::Averages& averages = channel.averages[sub];
    averages.dark = static_cast<float>(share * std::max(dark_value(sample), 0) + (1 - share) * averages.dark);
    averages.light =
        static_cast<float>(share * (lit_value(sample) - dark_value(sample)) + (1 - share) * averages.light);
    channel.ready |= static_cast<u8>(1 << sub);
  }
  ++channel.frames;
  channel.time = static_cast<u16>(channel.time + unit);
}

// Returns whether a photodiode is overrun and less light or gain would help. Samples that gain control cannot evaluate,
// such as modulated light, do not count: it could not find new settings.
bool is_overexposed(const AgcChannel& channel, const AgcSamples& samples) {
  for (u32 i = 0; i < samples.all.size(); ++i) {
    const u32 sub = samples.keys[i] % 4u;
    if (!is_overrun(samples.all[i]) || !channel.tunes(sub) || !optical_meas_type_active(samples.all[i].type))
      continue;
    const bool can_be_dimmed = dark_value(samples.all[i]) < kMaxValue && channel.current > kMinLampCurrent;
    if (can_be_dimmed || channel.gains[sub] != channel.settings[sub].min_gain) return true;
  }
  return false;
}

// Performs one step of the state machine. Returns whether the next step can use the same frame.
bool advance(AgcChannel& channel, const AgcSamples& samples, const InForce& in_force) {
  switch (channel.state) {
    case kAgcAverages:
    case kAgcAveragesAgain:
      if (!agc_evaluate(channel, samples, in_force.changes)) return false;
      channel.state = channel.state == kAgcAverages ? kAgcSearches : kAgcChecks;
      return true;
    case kAgcSearches:
      agc_led_currents(channel);
      channel.state = waits_for_common_rate(channel) ? kAgcSearched : kAgcAveragesAgain;
      if (channel.state == kAgcAveragesAgain) apply_found(channel);
      return false;
    case kAgcChecks: {
      // While a photodiode is saturated, its real light is unknown. Each search then only halves the gain until the
      // lowest one is reached, and dims the lamp afterwards.
      constexpr u32 kWhileSaturated = 7;
      const u32 default_retries = agc_measurement(channel.measurement).is_slow ? 0 : 3;
      const u32 retries = is_overexposed(channel, samples) ? kWhileSaturated : default_retries;
      channel.state = agc_settle_check(channel, retries) ? kAgcSettled : kAgcSearches;
      return true;
    }
    case kAgcSettled:
      if (in_force.changes) track(channel, samples);
      return false;
    default: return false;
  }
}
}  // namespace

void agc_channel_step(AgcChannel& channel, const AgcSamples& samples) {
  const InForce in_force = compare(channel, samples);
  for (u32 steps = 0; steps < 4 && advance(channel, samples, in_force); ++steps) {
  }
  // Sunlight changes with each swing of the arm, so frames without saturation only reduce the score.
  if (channel.state != kAgcSettled)
    channel.overexposure_score = 0;
  else if (is_overexposed(channel, samples))
    channel.overexposure_score = static_cast<u16>(channel.overexposure_score + kOverexposureWeight);
  else if (channel.overexposure_score)
    --channel.overexposure_score;
  // Faulty samples cannot show whether the settings are in force. The channel then counts as settled nevertheless, so
  // that the host learns that gain control has finished.
  const bool is_in_force = in_force.changes && in_force.others;
  channel.is_settled = channel.state == kAgcSettled && (is_in_force || !in_force.is_good);
  if (channel.is_settled || channel.is_reported || !samples.rate) return;
  const u32 period = static_cast<u32>(sensing_second / samples.rate);
  channel.ticks += period;
  channel.settling_ticks += period;
}

u32 agc_evaluate(AgcChannel& channel, const AgcSamples& samples, bool is_up_to_date) {
  if (channel.ticks > 2 * sensing_second) {
    agc_clear_averages(channel);
    return 1;
  }
  if (!is_up_to_date) return 0;
  for (u32 i = 0; i < samples.all.size(); ++i) {
    const u32 sub = samples.keys[i] % 4u;
    if (!channel.tunes(sub)) continue;
    if (!optical_meas_type_active(samples.all[i].type)) {
      agc_clear_averages(channel);
      return 0;
    }
    AgcChannel::Sums& sums = channel.sums[sub];
    sums.dark += dark_value(samples.all[i]);
    sums.lit += lit_value(samples.all[i]);
    sums.brightest = std::max(sums.brightest, dark_value(samples.all[i]));
  }
  ++channel.frames;
  channel.time = static_cast<u16>(channel.time + 256 / std::max(samples.rate, 1u));
  if (channel.time < (agc_measurement(channel.measurement).is_slow ? 128 : 20)) return 0;
  for (u32 sub = 0; sub < AgcChannel::kSubs; ++sub) {
    if (!channel.tunes(sub)) continue;
    const auto mean = [&](s64 sum) {
      return std::round(static_cast<float>(sum) / static_cast<float>(channel.frames));
    };
    const auto& [dark, lit, brightest] = channel.sums[sub];
    channel.averages[sub] = {static_cast<float>(brightest), mean(lit) - mean(dark)};
    channel.ready |= static_cast<u8>(1 << sub);
  }
  return 1;
}

void agc_clear_averages(AgcChannel& channel) {
  channel.ticks = 0;
  channel.frames = channel.time = 0;
  std::ranges::fill(channel.sums, AgcChannel::Sums{});
  channel.ready = 0;
}

void agc_channel_rate_bits_load(AgcChannel& channel) {
  for (u32 sub = 0; sub < AgcChannel::kSubs; ++sub)
    if (channel.uses >> sub & 1 && channel.settings[sub].state == kAgcTuned)
      channel.rate_classes = channel.settings[sub].rate_classes;
}

u32 agc_settle_check(AgcChannel& channel, u32 retries) {
  AgcMargins margins;
  agc_default_limits(channel.measurement, &margins);
  channel.over = channel.failed_photodiodes = channel.failed_noise = channel.failed_second_noise =
      channel.passed = 0;
  u32 checked = 0;
  for (u32 sub = 0; sub < AgcChannel::kSubs; ++sub) {
    if (!channel.tunes(sub)) continue;
    const AgcSettings& settings = channel.settings[sub];
    const auto [dark, light] = channel.averages[sub];
    const u32 gain = agc_gain(channel.gains[sub]);
    const float scaled_light =
        hw_arbiter_scale_adc(static_cast<s32>((1 + margins.brighter) * light), gain, 1);
    const float reduced_dark =
        std::trunc(std::max((1 - margins.less_dark) * dark - margins.offset * kRange, 0.0f));
    const float scaled_dark = hw_arbiter_scale_adc(static_cast<s32>(reduced_dark), gain, 1);
    const bool is_over =
        reduced_dark > static_cast<float>(settings.dark_limit) / 100 * kRange ||
        std::trunc((1 - margins.dimmer) * light) > static_cast<float>(settings.light_limit) / 100 * kRange;
    float ratio;
    const u8 bit = static_cast<u8>(1 << sub);
    const bool first = agc_pd_check(channel, sub, &ratio, scaled_light);
    const bool second = te_quolla_get_pd_sum_bf(channel, sub, channel.rate_class, channel.gains[sub], &ratio,
                                                scaled_light, scaled_dark);
    const bool third = agc_noise_test(channel, sub, channel.rate_class, &ratio, scaled_light, scaled_dark);
    if (is_over) channel.over |= bit;
    if (!first) channel.failed_photodiodes |= bit;
    if (!second) channel.failed_noise |= bit;
    if (!third) channel.failed_second_noise |= bit;
    channel.passed = static_cast<u8>(channel.passed + (!is_over && first && second && third));
    ++checked;
  }
  if (++channel.retries > retries) return 1;
  return !channel.over && channel.passed >= std::min(checked, 2u);
}

void AgcChannel::load() {
  agc_clear_averages(*this);
  settling_ticks = 0;
  retries = 0;
  current_changed = is_reported = false;
  overexposure_score = 0;
  current = 0;
  tuned = 0;
  for (u32 sub = 0; sub < kSubs; ++sub) {
    gain_changed[sub] = false;
    gains[sub] = 0;
    if (!(uses >> sub & 1)) continue;
    if (is_tuned(settings[sub])) {
      tuned |= static_cast<u8>(1 << sub);
      current = agc_measurement(measurement).first_current;
      gain_changed[sub] = current_changed = true;
      gains[sub] = first_gain(measurement, sub);
    } else {
      if (has_fixed_current(settings[sub])) current = settings[sub].current;
      gains[sub] = settings[sub].min_gain;
    }
  }
  state = tuned ? kAgcAverages : kAgcSettled;
  if (tuned) agc_channel_rate_bits_load(*this);
}
