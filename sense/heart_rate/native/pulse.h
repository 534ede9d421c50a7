// Light from a wrist with a heart of any rate: each beat darkens it quickly, and slowly it gets bright again.
#pragma once
#include <cmath>

#include "common/types.h"

class Pulse {
 public:
  float beats_per_minute = 60, depth = 0.02f;

  float after(double seconds) {  // how much of the light comes back
    phase_ += seconds * beats_per_minute / 60;
    phase_ -= std::floor(phase_);
    const double dark =
        phase_ < 0.2 ? std::sin(phase_ / 0.2 * 1.5707963) : std::cos((phase_ - 0.2) / 0.8 * 1.5707963);
    return static_cast<float>(1 - depth * dark);
  }

 private:
  double phase_ = 0;
};
