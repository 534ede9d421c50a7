// Estimates the light power of a frame's measurements, with the host's calibration of this watch's LEDs.
#pragma once
#include <array>

#include "sense/optical/frame.h"

struct PowerCalibration {
  struct Light {
    float offset, slope, roots[4], start, per_degree;
  };
  u8 magic, version;
  u16 size;
  std::array<float, 3> thermistor;
  // One row for each kind of measurement that is calibrated (OpticalSample::mark 0 and 2), one column for each LED.
  Light lights[2][4];
};
static_assert(sizeof(PowerCalibration) == 272);

// Converts the thermistor's voltage (in 1/4096 of the range) to degrees (in 1/128).
s32 temperature_from_voltage(u32 voltage);
void estimate_light_power(OpticalFrame& frame);
