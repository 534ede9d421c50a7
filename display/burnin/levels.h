// Converts the brightness of the display to register values of the burn-in hardware. The registers have few bits, so
// the range of brightness is divided into bands, and the registers contain the brightness divided by the value of its
// band. The hardware also shifts its statistics, to use as many of their bits as possible.
#pragma once
#include "display/burnin/parameters.h"

struct BicBrightnessLevels {
  double dimming = 1;        // factor by which the picture is dimmed, 0.02 to 1
  float relative_level = 0;  // level of the panel without the dimming; 1: its maximum
  // The exposure tables have an entry for each light level at intervals of 2^`light_shift` / 128.
  u32 light_shift = 0;

  // Values for the wear statistics. `band_value` determines the weight of a frame; the other values are written to
  // registers.
  double reference = 0, band_level = 0, band_value = 1;
  u32 statistics_shift = 0;

  static BicBrightnessLevels at(const BicParams& params, double level, double offset = 0);  // `level` in nits
};

// Return the weight of a frame in the statistics, and the wear that the light of a pixel causes at this brightness.
float bis_weight(const BicParams& params, const BicBrightnessLevels& levels, u32 channel);
float exposure_factor(const BicParams::Polynomial& coefficients, float level);

// Tables that the hardware applies to its statistics, for each colour: by light in steps of 1/64 of the range, and by
// temperature in steps of two degrees.
using BicWearByLightTable = std::array<std::array<u32, 65>, 3>;
using BicWearByTemperatureTable = std::array<std::array<u32, 33>, 3>;
// The light table covers the brightness from 0 to `range` * `BicParams::highest_level`.
BicWearByLightTable bic_wear_by_light_table(const BicParams& params, double range);
BicWearByTemperatureTable bic_wear_by_temperature_table(const BicParams& params);

// Returns the maximum that a frame can add to a sample of the wear statistics at the highest brightness of the panel.
double bic_max_exposure_per_frame(const BicParams& params, double highest_nits);
