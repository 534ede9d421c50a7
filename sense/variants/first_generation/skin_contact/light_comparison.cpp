#include "sense/variants/first_generation/skin_contact/light_comparison.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "sense/optical/gain_control/model.h"

void ReflectedLightComparison::fr_druv_light_clear() {
  for (Set& set : sets_) {
    Set cleared;
    std::ranges::copy(set.min_ratios, cleared.min_ratios);
    std::ranges::copy(set.max_ratios, cleared.max_ratios);
    set = cleared;
  }
  is_latched_ = retries_every_other_ = false;
}

void ReflectedLightComparison::store_reflected_light(u32 number, const ReflectedLight& light) {
  // Position of each measurement in its set.
  constexpr u8 kPositions[kLightSetCount * kReflectedLightCount] = {3, 2, 0, 1, 2, 3, 1, 0};
  sets_[number / kReflectedLightCount].lights[kPositions[number]] = light;
}

void ReflectedLightComparison::fr_druv_light_minmax_reset() {
  for (Set& set : sets_)
    for (u32 i = 0; i < 2; ++i) {
      set.min_ratios[i] = std::numeric_limits<float>::max();
      set.max_ratios[i] = 0;
    }
}

// Returns whether one of the lights has been too weak or too strong for ten seconds.
bool ReflectedLightComparison::has_light_out_of_range(Set& set, float seconds, const LightLimits& limits) {
  constexpr float kTimeout = 10;
  constexpr s64 kPhotodiodeRange = 6'574'794;
  for (u32 i = 0; i < kReflectedLightCount; ++i) {
    const s32 difference = set.lights[i].lit - set.lights[i].dark;
    // Levels are in 256ths of the range. Lights with even indices have other limits than those with odd indices.
    const auto limit = [&](u32 level) { return (limits.levels[level] * kPhotodiodeRange + 128) >> 8; };
    const s64 lowest = limit(2 * (i % 2)), highest = limit(2 * (i % 2) + 1);
    float& outside = set.seconds_outside[i];
    if (outside >= kTimeout) {
      outside = 0;
      retries_every_other_ = !retries_every_other_;
      return true;
    }
    const bool has_limits = highest > lowest;
    if (!has_limits || (difference >= lowest && difference <= highest)) {
      outside = 0;
      retries_every_other_ = false;
    } else {
      outside += seconds;
    }
  }
  return false;
}

float ReflectedLight::reflected_share() const {
  constexpr float kMilliamperes = 0.702f, kCoefficientUnit = 1000;
  if (!current) return 0;
  const float light = hw_arbiter_scale_adc(lit - dark, static_cast<u32>(std::popcount(photodiodes)), gain) /
                      (static_cast<float>(current) * kMilliamperes);
  return is_calibrated() ? light * model * kCoefficientUnit / coefficient : light;
}

bool ReflectedLightComparison::update_ratios(Set& set, const LightLimits& limits) {
  set.is_calibrated = std::ranges::all_of(set.lights, &ReflectedLight::is_calibrated);
  const float limit = set.is_calibrated ? limits.calibrated_ratio : limits.ratio;
  float shares[kReflectedLightCount];
  for (u32 i = 0; i < kReflectedLightCount; ++i) {
    ReflectedLight light = set.lights[i];
    if (!set.is_calibrated) light.coefficient = 0;
    shares[i] = light.reflected_share();
    if (shares[i] > 0) continue;
    set.exceeded[0] = set.exceeded[1] = 0;
    set.flags[0] = set.flags[1] = true;
    is_latched_ = false;
    code_ = kInvalid;
    return false;
  }
  for (u32 i = 0; i < 2; ++i) {
    float& ratio = set.ratios[i];
    ratio = shares[2 * i + 1] / shares[2 * i];
    set.min_ratios[i] = std::min(set.min_ratios[i], ratio);
    set.max_ratios[i] = std::max(set.max_ratios[i], ratio);
    set.exceeded[i] =
        limit > 0 && ratio >= limit ? static_cast<u8>(std::min(set.exceeded[i] + 1, 255)) : u8{0};
    set.flags[i] = set.exceeded[i] >= 2;
  }
  return true;
}

// Decides whether the lights differ: in both sets of lights, a ratio must have exceeded its limit at least twice in
// succession. If one set meets this condition, but a ratio of the other set has exceeded its limit only once so far,
// the decision waits for the other set's next measurement.
void ReflectedLightComparison::evaluate_light_sets() {
  const auto is_flagged = [](const Set& set) { return set.flags[0] || set.flags[1]; };
  const auto has_begun = [](const Set& set) { return set.exceeded[0] == 1 || set.exceeded[1] == 1; };
  auto& [first, second] = sets_;
  if (is_flagged(first) && is_flagged(second)) {
    code_ = kLightsDiffer;
    is_latched_ = false;
    return;
  }
  const bool waits = (is_flagged(first) && has_begun(second)) || (is_flagged(second) && has_begun(first));
  is_latched_ = waits && !is_latched_;
  if (is_latched_) return;
  for (Set& set : sets_) set.flags[0] = set.flags[1] = false;
}

bool ReflectedLightComparison::compare(float seconds, const LightLimits& limits, bool may_tune) {
  code_ = kNoResult;
  for (Set& set : sets_) {
    if (has_light_out_of_range(set, seconds, limits) && may_tune) {
      is_latched_ = false;
      return retries_every_other_;
    }
    if (!update_ratios(set, limits)) return false;
  }
  evaluate_light_sets();
  return false;
}
