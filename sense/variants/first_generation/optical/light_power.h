// Estimates the light power of a frame's measurements from the host's calibration of this watch's lights.
#pragma once
#include "sense/optical/frame.h"

struct PowerCalibration {
  struct Light {
    float offset, slope, roots[4], start, per_degree;
  };
  u8 magic, version;
  u16 size;
  float thermistor[3];
  Light lights[2][4];  // by the sort of measurement, and by its lamp
};
static_assert(sizeof(PowerCalibration) == 272);

s32 temperature_of(u32 voltage);  // converts the thermistor's voltage, in 1/4096, to 1/128 degree
void estimate_light_power(OpticalFrame& frame);
