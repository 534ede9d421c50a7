// From what a CT836 counts to lux.
#pragma once
#include <array>
#include <optional>

#include "common/types.h"

struct [[gnu::packed]] LightCalibration {  // by the factory, as the host sends it
  float cover = 0;                         // what the glass takes; 0: nothing
  u16 reference_interval = 43;  // milliseconds, at which the coefficients hold; it usually measures as long
  u16 unused = 43;
  u16 hint_interval = 59;  // in a burst
  u8 reference_gain = 1;   // code
  std::array<u8, 13> unused_too{};
  std::array<float, 2> coefficients{};  // of the channels: visible light with infrared, and infrared alone
  std::array<u8, 8> unused_as_well{};
  std::array<std::array<float, 4>, 2> gains{};  // of the channels, by code
  std::array<u8, 2> dark{};
  u16 unused_at_last = 0;
};
static_assert(sizeof(LightCalibration) == 76);

struct LightMeasurement {
  std::array<u16, 2> channels;
  u8 period_code;  // how long it took, counted up to 256
  u8 gain;         // code
  u8 gain_register;
};

struct LightLevel {
  u32 lux;
  bool has_switched_gain;  // the chip, by itself
  u32 gain;
  std::array<float, 2> gain_scales;
  float time_scale;
};

constexpr u32 kMostLux = 100'000;  // also: too much

LightLevel measure_light(const LightCalibration& calibration, const LightMeasurement& measurement);

// Of an interval in milliseconds.
u8 light_period_code(u32 interval);
u32 light_period(u8 code);  // microseconds
