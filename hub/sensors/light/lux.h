// Converts the counts of a CT836 to lux.
#pragma once
#include <array>
#include <optional>

#include "common/types.h"

struct [[gnu::packed]] LightCalibration {  // factory calibration, sent by the host
  float cover = 0;                         // attenuation by the glass; 0: none
  // In milliseconds. The coefficients are valid for this interval, which is also the normal measuring interval.
  u16 reference_interval = 43;
  u16 unused = 43;
  u16 hint_interval = 59;  // measuring interval while the sensor measures a burst of samples
  u8 reference_gain = 1;   // gain code
  std::array<u8, 13> unused2{};
  std::array<float, 2> coefficients{};  // of the channels: visible light with infrared, and infrared only
  std::array<u8, 8> unused_as_well{};
  std::array<std::array<float, 4>, 2> gains{};  // for each channel, by gain code
  std::array<u8, 2> dark{};
  u16 unused_at_last = 0;
};
static_assert(sizeof(LightCalibration) == 76);

struct LightMeasurement {
  std::array<u16, 2> channels;
  u8 period_code;    // duration of the measurement: 256 minus the number of cycles
  u8 gain_register;  // the gain code is in the lowest two bits
};

struct LightLevel {
  u32 lux;
  bool has_switched_gain;  // the chip has changed the gain itself
  u32 gain;
  std::array<float, 2> gain_scales;
  float time_scale;
};

constexpr u32 kMaxLux = 100'000;  // this value also means that the sensor has overflowed

LightLevel compute_light_level(const LightCalibration& calibration, const LightMeasurement& measurement);

// Returns the chip's code for a duration; `interval` is in milliseconds.
u8 light_measurement_period_code(u32 interval);
u32 light_measurement_period(u8 code);  // returns the duration in microseconds
