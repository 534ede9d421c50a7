// Simulates the light reflected by a wrist: each heart beat reduces it quickly, then it recovers slowly.
#pragma once
#include <cmath>

#include "common/types.h"

class Pulse {
 public:
  float beats_per_minute = 60, depth = 0.02f;

  float after(double seconds) {  // returns the reflected share of the light
    phase_ += seconds * beats_per_minute / 60;
    phase_ -= std::floor(phase_);
    const double dark =
        phase_ < 0.2 ? std::sin(phase_ / 0.2 * 1.5707963) : std::cos((phase_ - 0.2) / 0.8 * 1.5707963);
    return static_cast<float>(1 - depth * dark);
  }

 private:
  double phase_ = 0;
};
