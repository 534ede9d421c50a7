#include "soc/sense/touch_glass.h"

#include <cmath>

namespace soc {

// Calculates the value of each node. A stronger touch covers a larger area and causes larger values.
std::vector<s16> TouchGlass::measure(const std::vector<Finger>& fingers, double gain) {
  constexpr double kCounts = 1000, kRadius = 3.2;  // of a touch with a force of 1 N
  std::normal_distribution<double> error(0, noise);
  std::vector<s16> values;
  for (u32 row = 0; row < rows; ++row)
    for (u32 column = 0; column < columns; ++column) {
      double value = error(random);
      for (const Finger& finger : fingers) {
        const double size = std::cbrt(finger.force);
        const double distance =
            std::hypot(column * pitch - finger.x, row * pitch - finger.y) / (size * kRadius);
        value += gain * kCounts * size * std::exp(-distance * distance / 2);
      }
      values.push_back(static_cast<s16>(std::lround(value)));
    }
  return values;
}

}  // namespace soc
