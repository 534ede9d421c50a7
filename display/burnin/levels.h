// What the display's brightness means to the burn-in hardware, which counts with fractions of few bits: how far the picture
// is dimmed, in which band the light is, and how it is shifted to use the bits that there are.
#pragma once
#include "display/burnin/parameters.h"

struct BicLevels {
  double dimming = 1;        // 0.02 to 1
  float relative_level = 0;  // of the light that is left to the panel, 1 at its highest level
  u32 light_shift = 0;       // of the exposure tables

  // For statistics
  double reference = 0, band_level = 0, band_value = 1;
  u32 statistics_shift = 0;

  static BicLevels at(const BicParams& params, double level, double offset = 0);  // nits
};

// The weight of a statistics frame, and how much a pixel's light wears at a level.
float bis_weight(const BicParams& params, const BicLevels& levels, u32 channel);
float exposure_factor(const BicParams::Polynomial& coefficients, float level);

// Tables that the hardware's statistics go through, by colour: of light, in steps of 1/64 of the range, and of temperature,
// in steps of two degrees.
using BicLightTable = std::array<std::array<u32, 65>, 3>;
using BicTemperatureTable = std::array<std::array<u32, 33>, 3>;
BicLightTable bic_light_table(const BicParams& params, double range);  // 1 is the highest level
BicTemperatureTable bic_temperature_table(const BicParams& params);

// The most that a frame can add to an accumulated sample at the panel's highest brightness.
double bic_max_frame_increment(const BicParams& params, double highest_nits);
