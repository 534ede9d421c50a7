// Simulates the light reflected by a wrist: each heart beat reduces it quickly, then it recovers slowly.
#pragma once
#include <cmath>
#include <numbers>

#include "common/types.h"

// Returns how much the pulse reduces the light, from 0 to 1. `phase` is the time in beats.
inline double pulse_wave(double phase) {
  constexpr double kRise = 0.2, kQuarter = std::numbers::pi / 2;
  phase -= std::floor(phase);
  return phase < kRise ? std::sin(phase / kRise * kQuarter)
                       : std::cos((phase - kRise) / (1 - kRise) * kQuarter);
}

class SimulatedPulse {
 public:
  float beats_per_minute = 60, depth = 0.02f;

  float reflected_light_share_after(double seconds) {  // returns the reflected share of the light
    phase_ += seconds * beats_per_minute / 60;
    return static_cast<float>(1 - depth * pulse_wave(phase_));
  }

 private:
  double phase_ = 0;
};
