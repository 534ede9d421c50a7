#include "soc/sense/touch_glass.h"

#include <algorithm>
#include <cmath>

namespace soc {
namespace {
// Adds the interference to the values of all nodes. The sensor measures one row after the other, so the charger's noise
// differs between rows.
void add_interference(TouchGlass& glass, std::vector<s16>& values) {
  constexpr double kSpikes = 1 / 50.0;
  std::bernoulli_distribution is_spike(kSpikes);
  std::normal_distribution<double> normal;
  const auto noise = [&](double deviation) { return deviation * normal(glass.random); };
  const auto& [lines, charger, drift, spikes] = glass.interference;
  std::vector<double> shifts, touched(glass.columns);  // for each column
  for (u32 column = 0; column < glass.columns; ++column) {
    shifts.push_back(noise(lines));
    for (u32 row = 0; row < glass.rows; ++row)
      touched[column] =
          std::max(touched[column], values[row * glass.columns + column] / TouchGlass::kCountsPerNewton);
  }
  const double shift = noise(drift);
  for (u32 row = 0; row < glass.rows; ++row) {
    const double row_shift = shift + noise(lines), injected = noise(charger);
    for (u32 column = 0; column < glass.columns; ++column) {
      const double spike = is_spike(glass.random) ? noise(spikes) : 0;
      const double error = row_shift + shifts[column] + injected * touched[column] + spike;
      s16& value = values[row * glass.columns + column];
      value = static_cast<s16>(std::clamp<long>(value + std::lround(error), -32768, 32767));
    }
  }
}
}  // namespace

// Calculates the value of each node. A stronger touch covers a larger area and causes larger values.
std::vector<s16> TouchGlass::measure(const std::vector<Finger>& fingers, double gain) {
  constexpr double kRadius = 3.2;  // of a touch with a force of 1 N
  std::normal_distribution<double> error(0, noise);
  std::vector<s16> values;
  for (u32 row = 0; row < rows; ++row)
    for (u32 column = 0; column < columns; ++column) {
      double value = error(random);
      for (const Finger& finger : fingers) {
        const double size = std::cbrt(finger.force);
        const double distance =
            std::hypot(column * pitch - finger.x, row * pitch - finger.y) / (size * kRadius);
        value += gain * kCountsPerNewton * size * std::exp(-distance * distance / 2);
      }
      values.push_back(static_cast<s16>(std::lround(value)));
    }
  if (interference != Interference{}) add_interference(*this, values);
  return values;
}

}  // namespace soc
