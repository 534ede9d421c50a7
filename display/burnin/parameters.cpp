#include "display/burnin/parameters.h"

#include <algorithm>

#include "display/library/log.h"

namespace {
// The real panels have not been measured yet. Each set describes a typical OLED panel, whose blue subpixels age
// fastest.
constexpr BicParams panel(u32 id) {
  constexpr BicParams::Polynomial kSameAtAllLevels = {1};
  return {
      .id = id,
      .ageing_exponent = {0.6f, 0.6f, 0.6f},
      .ageing_time = {5.0e8f, 6.5e8f, 2.4e8f},
      .common_exponent = 0.6f,
      .common_time = 4.0e8f,
      .highest_level = 1000,
      .reference_temperature = 30,
      .level_exponent = {1.5f, 1.5f, 1.5f},
      .temperature_base = {0.6f, 0.6f, 0.6f},
      .exposure = {kSameAtAllLevels, kSameAtAllLevels, kSameAtAllLevels},
      .gains = kSameAtAllLevels,
      .slope = 0,
      .level_coefficient = 1.0f / 1000,
      .level_factors = {1, 1},
      .bands = {{{15, 15}, {30, 30}, {60, 60}, {120, 120}, {250, 250}, {450, 450}, {700, 700}, {1000, 1000}}},
      .band_count = 8,
      .channel_scale = {1, 1, 1},
      .picture_share = {1.0f / 3, 1.0f / 3, 1.0f / 3}};
}

constexpr BicParams kPanelParameters[] = {panel(30), panel(29), panel(31), panel(32),
                                          panel(33), panel(58), panel(59)};
}  // namespace

const BicParams& bics_params(u32 id) {
  const auto* const found = std::ranges::find(kPanelParameters, id, &BicParams::id);
  if (found != std::end(kPanelParameters)) return *found;
  log_error("GXV %s Warning: Unexpected parameter set id (%d)\n", __func__, id);
  return kPanelParameters[0];
}
