// Searches for the dimmest light that passes all checks. If there is none, or if the noise is not checked, searches for
// the brightest light that exceeds no photodiode's limit.
#include <algorithm>
#include <cmath>

#include "sense/optical/gain_control/checks.h"
#include "sense/optical/gain_control/generation.h"

namespace {
constexpr u32 kGainCheckCount = 3;

struct Candidate {
  AgcChannel::FoundSettings settings;
  float ratios[AgcChannel::kPhotodiodeCount][kGainCheckCount];
  bool is_over;
  u32 checked, passed;
};

struct LightLimits {
  float dark, light;
};
LightLimits light_limits(const AgcSettings& settings) {
  return {std::trunc(static_cast<float>(settings.dark_limit) / 100 * kPhotodiodeRange),
          std::trunc(static_cast<float>(settings.light_limit) / 100 * kPhotodiodeRange)};
}

// Returns the highest gain up to `from` at which the value stays within the limit.
u8 highest_gain_within_limit(const AgcSettings& settings, u8 from, float value, float current_gain,
                             float limit) {
  constexpr u32 kTries = 8;
  u8 code = from;
  for (u32 i = 0; i < kTries; ++i) {
    if (code == settings.min_gain ||
        std::round(value * static_cast<float>(agc_gain_from_code(code)) / current_gain) <= limit)
      return code;
    code = code ? static_cast<u8>(code - 1) : u8{7};
  }
  return settings.min_gain;
}

void evaluate_candidate(const AgcChannel& channel, u32 photodiode, float brightness, Candidate& candidate) {
  const AgcSettings& settings = channel.settings[photodiode];
  const auto [dark, light] = channel.averages[photodiode];
  const LightLimits limits = light_limits(settings);
  const float present = static_cast<float>(agc_gain_from_code(channel.gains[photodiode])),
              brighter = std::round(brightness * light);
  u8 gain = highest_gain_within_limit(settings, settings.max_gain, dark, present, limits.dark);
  gain = highest_gain_within_limit(settings, gain, brighter, present, limits.light);
  const float factor = static_cast<float>(agc_gain_from_code(gain)) / present;
  const bool is_over =
      std::round(dark * factor) > limits.dark || std::round(brighter * factor) > limits.light;

  const u32 present_gain = agc_gain_from_code(channel.gains[photodiode]);
  const float scaled_light = brightness * hw_arbiter_scale_adc(static_cast<s32>(light), present_gain, 1);
  const float scaled_dark = hw_arbiter_scale_adc(static_cast<s32>(dark), present_gain, 1);
  float* const ratios = candidate.ratios[photodiode];
  const u32 rate_class = candidate.settings.rate_class;
  const bool first = agc_pd_check(channel, photodiode, &ratios[0], scaled_light);
  const bool second =
      te_quolla_get_pd_sum_bf(channel, photodiode, rate_class, gain, &ratios[1], scaled_light, scaled_dark);
  const bool third = agc_noise_test(channel, photodiode, rate_class, &ratios[2], scaled_light, scaled_dark);
  candidate.settings.gains[photodiode] = gain;
  candidate.is_over |= is_over;
  ++candidate.checked;
  candidate.passed += !is_over && first && second && third;
}

bool is_better(const AgcChannel& channel, const Candidate& best, const Candidate& next) {
  if (best.settings.rate_class == AgcChannel::kNoRateClass) return true;
  if (next.is_over) return false;
  const float handicap = 1 - 0.001f * static_cast<float>(next.settings.rate_class - best.settings.rate_class);
  for (u32 photodiode = 0; photodiode < AgcChannel::kPhotodiodeCount; ++photodiode) {
    if (!channel.is_photodiode_tuned(photodiode)) continue;
    const float *const old = best.ratios[photodiode], *const now = next.ratios[photodiode];
    if (old[1] == 1 && old[2] == 1 && now[1] == 1 && now[2] == 1) return true;
    for (u32 i = 0; i < kGainCheckCount; ++i)
      if (old[i] < 1 && old[i] < now[i] * handicap) return true;
  }
  return false;
}

u32 max_led_current(u32 measurement) {
  switch (te_quolla_get_optical_led_wl(measurement)) {
    case kGreenLight: return 255;
    case kRedLight: return 228;
    default: return 128;
  }
}
u32 next_led_current(u32 current, u32 max_current) {
  const u32 next = static_cast<u32>(static_cast<float>(current) * 1.05f) + 1;
  return next > max_current && current < max_current ? max_current : next;
}
}  // namespace

bool agc_channels_saturated(const AgcChannel& channel, u32 rate_class) {
  for (u32 photodiode = 0; photodiode < AgcChannel::kPhotodiodeCount; ++photodiode) {
    const AgcSettings& settings = channel.settings[photodiode];
    if (channel.is_photodiode_tuned(photodiode) && std::isinf(noise_limit(settings, rate_class)) &&
        std::isinf(daylight_limit(settings, rate_class)))
      return true;
  }
  return false;
}

u32 agc_led_currents(AgcChannel& channel) {
  const u32 max_current = max_led_current(channel.measurement);
  const float present = kAgcHardwareTraits.brightness(std::max<u32>(channel.current, 1), channel.measurement);
  Candidate best{.settings = {.gains = {}, .current = 0, .rate_class = AgcChannel::kNoRateClass}};
  u32 failure = 0;
  for (u8 rate_class = 0; rate_class < 6; ++rate_class) {
    if (!(channel.rate_classes >> rate_class & 1)) continue;
    for (u32 current = kMinLedCurrent; current <= max_current;
         current = next_led_current(current, max_current)) {
      Candidate next{
          .settings = {.gains = {}, .current = static_cast<u8>(current), .rate_class = rate_class}};
      const float brightness = kAgcHardwareTraits.brightness(current, channel.measurement) / present;
      for (u32 photodiode = 0; photodiode < AgcChannel::kPhotodiodeCount; ++photodiode)
        if (channel.is_photodiode_tuned(photodiode))
          evaluate_candidate(channel, photodiode, brightness, next);
      if (is_better(channel, best, next)) best = next;
      failure = next.is_over;
      if (next.is_over) break;
      if (!agc_channels_saturated(channel, best.settings.rate_class) && next.passed >= next.checked) {
        channel.found = best.settings;
        return 0;
      }
    }
  }
  channel.found = best.settings;
  return failure;
}
