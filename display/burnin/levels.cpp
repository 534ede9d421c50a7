#include "display/burnin/levels.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {
float interpolate_curve(const BicParams::BrightnessLevelCurve& curve, double level) {
  const double place = level * 65536;
  u32 i = 0;
  while (i < curve.levels.size() - 1 && curve.levels[i + 1] <= place) ++i;
  if (i == curve.levels.size() - 1 || place <= curve.levels[i]) return curve.values[i];
  const double fraction = (place - curve.levels[i]) / (curve.levels[i + 1] - curve.levels[i]);
  return static_cast<float>(curve.values[i] + fraction * (curve.values[i + 1] - curve.values[i]));
}

float dimming_factor(const BicParams& params, double level) {
  const auto [constant, slope] = params.level_factors;
  if (!constant) return interpolate_curve(params.level_factor, level);
  return constant + slope * static_cast<float>(level);
}
float level_coefficient(const BicParams& params, double level) {
  return params.level_coefficient ? params.level_coefficient
                                  : interpolate_curve(params.level_coefficients, level);
}

// Returns the smallest shift that reduces the value to at most 1, but not more than `max_shift`.
u32 required_shift(double value, u32 max_shift) {
  if (value <= 1) return 0;
  return std::min(static_cast<u32>(std::ceil(std::log2(value))), max_shift);
}
}  // namespace

BicBrightnessLevels BicBrightnessLevels::at(const BicParams& params, double level, double offset) {
  if (params.highest_level <= 0 || !params.band_count) return {};
  BicBrightnessLevels levels;
  const double factor = dimming_factor(params, level), coefficient = level_coefficient(params, level);
  levels.dimming = factor == 0 || factor > 1 ? 1 : std::max(factor, 0.02);
  const double light = level / levels.dimming;
  levels.relative_level = static_cast<float>(light / params.highest_level);
  if (levels.relative_level > 0)
    levels.light_shift =
        static_cast<u32>(std::clamp(std::floor(std::log2(levels.relative_level) + 1), 0.0f, 2.0f));
  const auto bands = std::span(params.bands).first(params.band_count);
  const auto band = std::ranges::find_if(bands, [&](const auto& each) { return each.below > light; });
  levels.band_value = (band == bands.end() ? bands.back() : *band).value;
  levels.band_level = light / levels.band_value;
  levels.reference = coefficient * light;
  levels.statistics_shift =
      required_shift(levels.band_level * ((params.slope - offset) * coefficient * level + 1), 3);
  return levels;
}

float bis_weight(const BicParams& params, const BicBrightnessLevels& levels, u32 channel) {
  if (params.highest_level <= 0) return 0;
  return std::pow(static_cast<float>(levels.band_value) / params.highest_level,
                  params.level_exponent[channel]);
}

float exposure_factor(const BicParams::Polynomial& coefficients, float level) {
  float sum = 0;
  for (auto each = coefficients.rbegin(); each != coefficients.rend(); ++each) sum = sum * level + *each;
  return sum;
}

BicWearByLightTable bic_wear_by_light_table(const BicParams& params, double range) {
  constexpr u32 kMax = 63;
  BicWearByLightTable table;
  for (u32 channel = 0; channel < table.size(); ++channel)
    for (u32 k = 0; k < table[channel].size(); ++k) {
      const double wear = std::pow(range / 64 * k, params.level_exponent[channel]);
      table[channel][k] = static_cast<u32>(std::min<double>(std::floor(wear / params.unit + 0.5), kMax));
    }
  return table;
}

BicWearByTemperatureTable bic_wear_by_temperature_table(const BicParams& params) {
  constexpr u32 kMax = 127, kOne = 32;
  BicWearByTemperatureTable table;
  for (u32 channel = 0; channel < table.size(); ++channel)
    for (u32 k = 0; k < table[channel].size(); ++k) {
      const float tens = (params.reference_temperature - 2 * static_cast<float>(k)) / 10;
      const float factor = std::pow(params.temperature_base[channel], tens);
      table[channel][k] = static_cast<u32>(std::min<float>(std::floor(factor * kOne + 0.5f), kMax));
    }
  return table;
}

double bic_max_exposure_per_frame(const BicParams& params, double highest_nits) {
  if (params.highest_level <= 0) return 0;
  u32 light = 0, heat = 0;
  // The hardware represents a level of 1.0 as 2^18 - 1. The table's last entry is for 2^18, which is slightly more.
  constexpr double kOne = 262'144.0 / 262'143;
  for (const auto& each : bic_wear_by_light_table(params, highest_nits / params.highest_level * kOne))
    light = std::max(light, each.back());
  for (const auto& each : bic_wear_by_temperature_table(params)) heat = std::max(heat, each.back());
  const double steeper = params.slope * level_coefficient(params, highest_nits) * highest_nits + 1;
  return light * heat * std::pow(steeper, *std::ranges::max_element(params.level_exponent)) / 32;
}
