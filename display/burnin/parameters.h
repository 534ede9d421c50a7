// Parameters of the ageing of a panel and its compensation, with measured values for each colour and panel type.
//
// A subpixel's load is 1.0 at full brightness and the reference temperature. The hardware's statistics contain its
// estimate of the load. The sum of the loads over time is the subpixel's history. Both are in steps of `unit`.
#pragma once
#include <array>

#include "common/types.h"

struct BicParams {
  using ValuePerColour = std::array<float, 3>;
  using Polynomial = std::array<float, 7>;  // coefficients, beginning with the constant
  struct BrightnessLevelCurve {             // interpolated between points; levels are 16.16 numbers
    std::array<u32, 16> levels;
    std::array<float, 16> values;
  };
  struct BrightnessBand {
    float below, value;  // `value` is used for levels below `below`
  };

  u32 id;

  // Format of the compensation maps.
  u32 sample_bits = 10;
  u32 extra_fraction_bits = 1;  // fraction bits of a gain, in addition to those of a sample
  u32 alignment = 128;
  float unit = 1.0f / 32;  // the statistics have six bits for the load, which can exceed 1.0
  float highest_gain = 1023.0f / 2048;

  // Parameters of the part of the light that is lost: 1 - exp(-(history / `ageing_time`) ^ `ageing_exponent`).
  ValuePerColour ageing_exponent, ageing_time;  // `ageing_time`: in seconds at full load
  float common_exponent, common_time;           // for calculations that combine the colours

  // Parameters from which the load of the subpixels in a picture is calculated.
  float highest_level;            // highest brightness in nits
  float reference_temperature;    // in degrees
  ValuePerColour level_exponent;  // increase of the wear with the brightness
  // Factor by which the wear is multiplied when the panel is ten degrees colder.
  ValuePerColour temperature_base;

  // Parameters from which the register values for a brightness level are calculated.
  std::array<Polynomial, 3> exposure;
  Polynomial gains;
  float slope;              // increase of the statistics with the level
  float level_coefficient;  // 0: taken from the curve `level_coefficients`
  // The dimming factor is `level_factors[0]` + `level_factors[1]` * brightness level. If the first one is 0, the curve
  // `level_factor` is used instead.
  std::array<float, 2> level_factors;
  std::array<BrightnessBand, 8> bands;
  u32 band_count;
  ValuePerColour channel_scale;  // 0: same as 1
  ValuePerColour picture_share;  // contribution of each colour to the brightness of white; their sum is 1
  BrightnessLevelCurve level_factor, level_coefficients;
};

// Returns the parameters of a panel type, or the first ones if the type is unknown.
const BicParams& bics_params(u32 id);
