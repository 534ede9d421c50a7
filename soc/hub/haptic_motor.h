// The motor that taps its wearer. What he feels are pushes with a pause between them.
#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

#include "soc/core/time.h"

namespace soc {

class HapticMotor {
 public:
  struct Tap {
    Time start, end;
    double strength;  // 1 is the strongest
  };

  void drive(Time time, double level) {
    constexpr Time kPause = 5 * kMillisecond;
    constexpr double kFelt = 0.01;
    const double strength = std::abs(level);
    if (strength < kFelt) return;
    if (taps.empty() || time > taps.back().end + kPause) taps.push_back({time, time, strength});
    taps.back().end = time;
    taps.back().strength = std::max(taps.back().strength, strength);
  }

  std::vector<Tap> taps;
};

}  // namespace soc
