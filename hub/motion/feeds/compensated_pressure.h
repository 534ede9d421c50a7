// Converts samples of the pressure sensor, and removes the influence of the chip's temperature.
#pragma once
#include <utility>

#include "hub/motion/core/commands.h"
#include "hub/motion/core/samples.h"
#include "hub/motion/core/sensor.h"

inline PressureSample compensate_pressure(const HMX_pressure_sample& sample, u64 time,
                                          const PressureBiasFit& fit) {
  constexpr float kPascals = 1000.0f / 65536;
  const float temperature = from_q16(sample.temperature);
  const float pressure = static_cast<float>(static_cast<s32>(sample.pressure)) * kPascals;
  return {fit.offset + (pressure - fit.slope * std::fmin(temperature, fit.highest_temperature)), temperature,
          time};
}

// Detects commands that change the correction. Hosts also repeat the coefficients that are already in use, for example
// when their driver restarts.
class PressureCorrectionMonitor {
 public:
  bool is_changed_by(const MotionCommand& command) {
    const auto* fit = command.as<PressureBiasFit>();
    if (!fit) return false;
    const PressureBiasFit before = std::exchange(fit_, *fit);
    return fit->slope != before.slope || fit->offset != before.offset ||
           fit->highest_temperature != before.highest_temperature;
  }

 private:
  PressureBiasFit fit_;
};
