// How a panel ages and what is done about it: measured values of its colours, one set for each kind of panel.
//
// Statistics tell the hardware's estimate of how hard a subpixel works, in steps of `light_unit`: 1 is full brightness at the
// reference temperature. Their sum over time, in steps of `unit`, is the subpixel's history.
#pragma once
#include <array>

#include "common/types.h"

struct BicParams {
  using PerColour = std::array<float, 3>;
  using Polynomial = std::array<float, 7>;  // from the constant on
  struct Curve {                            // between points at levels in 16.16
    std::array<u32, 16> levels;
    std::array<float, 16> values;
  };
  struct Band {
    float below, value;  // levels
  };

  u32 id;

  // Compensation maps
  u32 sample_bits = 10;
  u32 extra_fraction_bits = 1;  // of a gain, behind those of a sample
  u32 alignment = 128;
  float unit = 1.0f / 32;
  float light_unit = 1.0f / 63;  // the hardware has six bits for it
  float highest_gain = 1023.0f / 2048;

  // From history to lost light
  PerColour ageing_exponent, ageing_time;  // after that time 1 - 1/e is lost; seconds
  float common_exponent, common_time;      // where colours are taken together

  // From the picture to statistics
  float highest_level;          // nits
  float reference_temperature;  // degrees
  PerColour level_exponent;     // how much faster more light wears
  PerColour temperature_base;   // by which factor ten degrees less do

  // From the level to the hardware's factors
  std::array<Polynomial, 3> exposure;
  Polynomial gains;
  float slope;                         // how statistics grow with the level
  float level_coefficient;             // 0: the curve's
  std::array<float, 2> level_factors;  // the first 0: the curve's
  std::array<Band, 8> bands;
  u32 band_count;
  PerColour channel_scale;  // 0: 1
  PerColour picture_share;  // of a colour in how bright the picture is; white: 1
  Curve level_factor, level_coefficients;
};

const BicParams& bics_params(u32 id);  // of a panel; the first one, if it is unknown
