// Records the output of an amplifier, which drives the vibration motor or a speaker, as pulses. Pulses are separated by
// pauses that the wearer notices.
#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

#include "soc/core/time.h"

namespace soc {

class Transducer {
 public:
  struct Pulse {
    Time start, end;
    double strength;  // 1 is the maximum
  };

  void drive(Time time, double level) {
    constexpr Time kPause = 5 * kMillisecond;
    constexpr double kNoticed = 0.01;
    const double strength = std::abs(level);
    if (strength < kNoticed) return;
    if (pulses.empty() || time > pulses.back().end + kPause) pulses.push_back({time, time, strength});
    pulses.back().end = time;
    pulses.back().strength = std::max(pulses.back().strength, strength);
  }

  std::vector<Pulse> pulses;
};

}  // namespace soc
