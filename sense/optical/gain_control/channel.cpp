#include "sense/optical/gain_control/channel.h"

#include <algorithm>
#include <cmath>

#include "sense/optical/arbiter.h"
#include "sense/optical/gain_control/checks.h"
#include "sense/optical/gain_control/generation.h"
#include "sense/platform/timebase.h"

namespace {
constexpr u32 kSecond = 256;  // in the unit of AgcChannel::time

u8 initial_gain(u32 measurement, u32 photodiode) {
  constexpr u8 kHigh = 5;
  const bool is_near = te_quolla_pd_near_led(measurement, photodiode);
  if (agc_measurement_info(measurement).is_slow) return is_near;
  return te_quolla_get_optical_led_wl(measurement) <= kRedLight && !is_near ? kHigh : 0;
}

constexpr s32 kMaxPhotodiodeValue = 0x7F'FFFF;  // largest value of a photodiode
bool is_photodiode_at_maximum(const OpticalSample& sample) {
  return std::max(lit_value(sample), dark_value(sample)) >= kMaxPhotodiodeValue;
}

// Says whether a frame was measured with the gains and the LED current that the channel has requested.
struct AppliedGainSettings {
  bool changes = true;  // whether the chip uses those that were changed last
  bool others = true;   // whether the chip uses the others
  bool is_good;         // whether the frame's samples are valid
};
// Compares the frame's gains and LED current with those of the channel. If they differ, sends the channel's values to
// the chip again. The chip marks samples of a saturated photodiode as faulty, but they are evaluated nevertheless,
// since they show that there is too much light.
AppliedGainSettings check_applied_gain_settings(const AgcChannel& channel, const AgcSamples& samples) {
  const u16 status = is_photodiode_at_maximum(samples.all[0]) ? 0 : samples.all[0].flags & ~kSampleClipped;
  AppliedGainSettings applied{.is_good = status == 0};
  for (u32 i = 0; i < samples.all.size(); ++i) {
    const u32 photodiode = samples.codes[i] % 4u, wanted = agc_gain_from_code(channel.gains[photodiode]);
    if (samples.all[i].gain == wanted && !status) continue;
    hw_arbiter_set_gain(channel.measurement, photodiode, agc_gain_code(wanted));
    (channel.gain_changed[photodiode] ? applied.changes : applied.others) = false;
  }
  if (channel.current != samples.all[0].current || status) {
    hw_arbiter_slot_flag(channel.measurement, channel.current);
    (channel.current_changed ? applied.changes : applied.others) = false;
  }
  return applied;
}

// Only green measurements have a common rate (common_rate_selector.h). The others take the best rate that they have
// found.
bool waits_for_common_sample_rate(const AgcChannel& channel) {
  return !agc_single_led(channel.rate_classes) &&
         te_quolla_get_optical_led_wl(channel.measurement) == kGreenLight;
}

void apply_search_result(AgcChannel& channel) {
  for (u32 photodiode = 0; photodiode < AgcChannel::kPhotodiodeCount; ++photodiode) {
    if (!channel.is_photodiode_tuned(photodiode)) continue;
    channel.gain_changed[photodiode] = true;
    channel.gains[photodiode] = channel.found.gains[photodiode];
  }
  channel.rate_class = channel.found.rate_class;
  channel.current_changed = true;
  channel.current = channel.found.current;
  agc_clear_averages(channel);
}

void update_averages(AgcChannel& channel, const AgcSamples& samples) {
  const u32 unit = samples.rate ? kSecond / samples.rate : 0;
  const double share = 0.01 * unit;
  for (u32 i = 0; i < samples.all.size(); ++i) {
    const u32 photodiode = samples.codes[i] % 4u;
    if (!channel.is_photodiode_tuned(photodiode)) continue;
    const OpticalSample& sample = samples.all[i];
    AgcChannel::Averages& averages = channel.averages[photodiode];
    const double dark = std::max(dark_value(sample), 0);
    averages.dark = static_cast<float>(std::max(dark, share * dark + (1 - share) * averages.dark));
    averages.light =
        static_cast<float>(share * (lit_value(sample) - dark_value(sample)) + (1 - share) * averages.light);
    channel.ready |= static_cast<u8>(1 << photodiode);
  }
  ++channel.frames;
  channel.time = static_cast<u16>(channel.time + unit);
}

// Returns whether a photodiode is overrun and less light or gain would help. Samples that gain control cannot evaluate,
// such as modulated light, do not count: it could not find new settings.
bool is_overexposed(const AgcChannel& channel, const AgcSamples& samples) {
  for (u32 i = 0; i < samples.all.size(); ++i) {
    const u32 photodiode = samples.codes[i] % 4u;
    if (!is_photodiode_at_maximum(samples.all[i]) || !channel.is_photodiode_tuned(photodiode) ||
        !optical_meas_type_active(samples.all[i].type))
      continue;
    const bool can_be_dimmed =
        dark_value(samples.all[i]) < kMaxPhotodiodeValue && channel.current > kMinLedCurrent;
    if (can_be_dimmed || channel.gains[photodiode] != channel.settings[photodiode].min_gain) return true;
  }
  return false;
}

// Returns whether a photodiode could have a much higher gain, for example because strong daylight has ended.
bool is_gain_too_low(const AgcChannel& channel) {
  constexpr float kFactor = 3;  // the largest step between two gains, so that an adjustment always suffices
  for (u32 i = 0; i < AgcChannel::kPhotodiodeCount; ++i) {
    if (!(channel.ready >> i & 1)) continue;  // its light is unknown
    const AgcSettings& settings = channel.settings[i];
    const auto [dark, light] = channel.averages[i];
    const auto fits = [](float value, u8 limit) { return kFactor * value < limit * kPhotodiodeRange / 100; };
    if (kFactor * agc_gain_from_code(channel.gains[i]) <= agc_gain_from_code(settings.max_gain) &&
        fits(dark, settings.dark_limit) && fits(light, settings.light_limit))
      return true;
  }
  return false;
}

// Updates for how long a much higher gain has been possible.
void update_dim_time(AgcChannel& channel, const AgcSamples& samples) {
  constexpr u32 kInterval = kSecond / 4;  // short enough to notice the sunlight in each swing of the arm
  if (channel.time % kInterval || channel.is_manual) return;
  const bool is_dim = optical_meas_type_active(samples.all[0].type) && is_gain_too_low(channel);
  channel.dim_time = static_cast<u16>(is_dim ? channel.dim_time + kInterval : 0);
}

// Performs one step of the state machine. Returns whether the next step can use the same frame.
bool advance_state(AgcChannel& channel, const AgcSamples& samples, const AppliedGainSettings& applied) {
  switch (channel.state) {
    case kAgcAveraging:
    case kAgcAveragingForCheck:
      if (!agc_evaluate(channel, samples, applied.changes)) return false;
      channel.state = channel.state == kAgcAveraging ? kAgcSearching : kAgcChecking;
      return true;
    case kAgcSearching:
      channel.searched_overexposed = is_overexposed(channel, samples);
      agc_led_currents(channel);
      channel.state =
          waits_for_common_sample_rate(channel) ? kAgcAwaitingCommonSampleRate : kAgcAveragingForCheck;
      if (channel.state == kAgcAveragingForCheck) apply_search_result(channel);
      return false;
    case kAgcChecking: {
      // While a photodiode is saturated, its real light is unknown. Each search then only halves the gain until the
      // lowest one is reached, and dims the LED afterwards. The LED's current has to be searched again after that.
      constexpr u32 kWhileSaturated = 7;
      const u32 default_retries = agc_measurement_info(channel.measurement).is_slow ? 0 : 3;
      const bool is_light_unknown = channel.searched_overexposed || is_overexposed(channel, samples);
      const u32 retries = is_light_unknown ? kWhileSaturated : default_retries;
      channel.state = agc_settle_check(channel, retries) ? kAgcSettled : kAgcSearching;
      return true;
    }
    case kAgcSettled:
      if (!applied.changes) return false;
      update_averages(channel, samples);
      update_dim_time(channel, samples);
      return false;
    default: return false;
  }
}
}  // namespace

void agc_channel_step(AgcChannel& channel, const AgcSamples& samples) {
  const AppliedGainSettings applied = check_applied_gain_settings(channel, samples);
  for (u32 steps = 0; steps < 4 && advance_state(channel, samples, applied); ++steps) {
  }
  // Faulty samples cannot show whether the settings are in force. The channel then counts as settled nevertheless, so
  // that the host learns that gain control has finished.
  const bool is_in_force = applied.changes && applied.others;
  channel.is_settled = channel.state == kAgcSettled && (is_in_force || !applied.is_good);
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
    const u32 photodiode = samples.codes[i] % 4u;
    if (!channel.is_photodiode_tuned(photodiode)) continue;
    if (!optical_meas_type_active(samples.all[i].type)) {
      agc_clear_averages(channel);
      return 0;
    }
    AgcChannel::Sums& sums = channel.sums[photodiode];
    sums.dark += dark_value(samples.all[i]);
    sums.lit += lit_value(samples.all[i]);
    sums.brightest = std::max(sums.brightest, dark_value(samples.all[i]));
  }
  ++channel.frames;
  channel.time = static_cast<u16>(channel.time + kSecond / std::max(samples.rate, 1u));
  if (channel.time < (agc_measurement_info(channel.measurement).is_slow ? 128 : 20)) return 0;
  for (u32 photodiode = 0; photodiode < AgcChannel::kPhotodiodeCount; ++photodiode) {
    if (!channel.is_photodiode_tuned(photodiode)) continue;
    const auto mean = [&](s64 sum) {
      return std::round(static_cast<float>(sum) / static_cast<float>(channel.frames));
    };
    const auto& [dark, lit, brightest] = channel.sums[photodiode];
    channel.averages[photodiode] = {static_cast<float>(brightest), mean(lit) - mean(dark)};
    channel.ready |= static_cast<u8>(1 << photodiode);
  }
  return 1;
}

bool agc_must_readjust(AgcChannel& channel, const AgcSamples& samples) {
  constexpr u32 kMaxDimTime = 30 * kSecond;  // brief shade must not interrupt the heart rate
  if (channel.state != kAgcSettled || channel.is_manual) return false;
  channel.saturated_frames += is_overexposed(channel, samples);
  return channel.saturated_frames > samples.rate || channel.dim_time > kMaxDimTime;
}

void agc_clear_averages(AgcChannel& channel) {
  channel.ticks = 0;
  channel.frames = channel.time = 0;
  std::ranges::fill(channel.sums, AgcChannel::Sums{});
  channel.ready = 0;
}

void agc_channel_rate_bits_load(AgcChannel& channel) {
  for (u32 photodiode = 0; photodiode < AgcChannel::kPhotodiodeCount; ++photodiode)
    if (channel.uses >> photodiode & 1 && channel.settings[photodiode].state == kAgcTuned)
      channel.rate_classes = channel.settings[photodiode].rate_classes;
}

u32 agc_settle_check(AgcChannel& channel, u32 retries) {
  AgcMargins margins;
  agc_default_limits(channel.measurement, &margins);
  channel.over = channel.failed_photodiodes = channel.failed_noise = channel.failed_daylight =
      channel.passed = 0;
  u32 checked = 0;
  for (u32 photodiode = 0; photodiode < AgcChannel::kPhotodiodeCount; ++photodiode) {
    if (!channel.is_photodiode_tuned(photodiode)) continue;
    const AgcSettings& settings = channel.settings[photodiode];
    const auto [dark, light] = channel.averages[photodiode];
    const u32 gain = agc_gain_from_code(channel.gains[photodiode]);
    const float scaled_light =
        hw_arbiter_scale_adc(static_cast<s32>((1 + margins.brighter) * light), gain, 1);
    const float reduced_dark =
        std::trunc(std::max((1 - margins.less_dark) * dark - margins.offset * kPhotodiodeRange, 0.0f));
    const float scaled_dark = hw_arbiter_scale_adc(static_cast<s32>(reduced_dark), gain, 1);
    const bool is_over = reduced_dark > static_cast<float>(settings.dark_limit) / 100 * kPhotodiodeRange ||
                         std::trunc((1 - margins.dimmer) * light) >
                             static_cast<float>(settings.light_limit) / 100 * kPhotodiodeRange;
    float ratio;
    const u8 bit = static_cast<u8>(1 << photodiode);
    const bool first = agc_pd_check(channel, photodiode, &ratio, scaled_light);
    const bool second = te_quolla_get_pd_sum_bf(channel, photodiode, channel.rate_class,
                                                channel.gains[photodiode], &ratio, scaled_light, scaled_dark);
    const bool third =
        agc_noise_test(channel, photodiode, channel.rate_class, &ratio, scaled_light, scaled_dark);
    if (is_over) channel.over |= bit;
    if (!first) channel.failed_photodiodes |= bit;
    if (!second) channel.failed_noise |= bit;
    if (!third) channel.failed_daylight |= bit;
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
  saturated_frames = dim_time = 0;
  current_changed = is_reported = false;
  current = 0;
  tuned = 0;
  for (u32 photodiode = 0; photodiode < kPhotodiodeCount; ++photodiode) {
    gain_changed[photodiode] = false;
    gains[photodiode] = 0;
    if (!(uses >> photodiode & 1)) continue;
    if (is_tuned(settings[photodiode])) {
      tuned |= static_cast<u8>(1 << photodiode);
      current = agc_measurement_info(measurement).first_current;
      gain_changed[photodiode] = current_changed = true;
      gains[photodiode] = initial_gain(measurement, photodiode);
    } else {
      if (has_fixed_current(settings[photodiode])) current = settings[photodiode].current;
      gains[photodiode] = settings[photodiode].min_gain;
    }
  }
  state = tuned ? kAgcAveraging : kAgcSettled;
  if (tuned) agc_channel_rate_bits_load(*this);
}
