#include "hub/sensors/light/lux.h"

#include <algorithm>

namespace {
constexpr u32 kIntegrationCycleTime = 2780,
              kMaxIntegrationCycles = 256;  // `kIntegrationCycleTime` in microseconds
constexpr u16 kGainSwitchedFlag = 0x8000, kMaxCount = 0x7FFF;
constexpr u8 kLowestGain = 3;

s32 integration_cycles(u32 interval) {
  constexpr u32 kMaxTime = 711'680;
  const u32 time = interval * 1000;
  return static_cast<s32>(time >= kMaxTime ? kMaxIntegrationCycles - 1
                                           : (time + kIntegrationCycleTime / 2) / kIntegrationCycleTime);
}
}  // namespace

u8 light_measurement_period_code(u32 interval) {
  constexpr u32 kMaxTime = 710'290;
  const u32 time = interval * 1000;
  return static_cast<u8>(time >= kMaxTime ? 1
                                          : kMaxIntegrationCycles -
                                                (time + kIntegrationCycleTime / 2) / kIntegrationCycleTime);
}

u32 light_measurement_period(u8 code) { return (kMaxIntegrationCycles - code) * kIntegrationCycleTime; }

LightLevel compute_light_level(const LightCalibration& calibration, const LightMeasurement& measurement) {
  LightLevel level{.lux = 0,
                   .has_switched_gain = (measurement.channels[0] & kGainSwitchedFlag) != 0,
                   .gain = measurement.gain_register & 3u,
                   .gain_scales = {1, 1},
                   .time_scale = 1};
  std::array<u16, 2> channels = measurement.channels;
  s32 cycles = static_cast<s32>(kMaxIntegrationCycles) - measurement.period_code;
  if (level.has_switched_gain) {
    for (u16& channel : channels) channel &= static_cast<u16>(~kGainSwitchedFlag);
    cycles = std::max(cycles - (measurement.gain_register & 7) - 2, 1);
    level.gain = kLowestGain;
  }
  const s32 limit = std::min(1024 * cycles, s32{kMaxCount}) - 1;
  if (std::max(channels[0], channels[1]) > limit) {
    level.lux = kMaxLux;
    return level;
  }
  if (!channels[0]) return level;

  const s32 reference = integration_cycles(calibration.reference_interval);
  level.time_scale = static_cast<float>(reference) / static_cast<float>(cycles);
  std::array<float, 2> light;
  for (u32 i = 0; i < light.size(); ++i) {
    const auto& gains = calibration.gains[i];
    const float gain = gains[level.gain];
    level.gain_scales[i] = gain != 0 ? gains[calibration.reference_gain & 3] / gain : 0;
    light[i] = static_cast<float>(std::max(channels[i] - calibration.dark[i], 0)) * level.time_scale *
               level.gain_scales[i] * calibration.coefficients[i];
  }
  float lux = std::max(light[0] - light[1], 0.0f);
  if (calibration.cover != 0) lux *= calibration.cover;
  level.lux = static_cast<u32>(std::clamp(lux, 0.0f, static_cast<float>(kMaxLux)));
  return level;
}
