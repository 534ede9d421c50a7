// Simulates the glass of the touch screen and what its nodes measure.
#pragma once
#include <random>
#include <vector>

#include "common/types.h"

namespace soc {

struct Finger {
  double x, y;       // millimetres from the first node
  double force = 1;  // newtons
};

struct TouchGlass {
  static constexpr double kPitch = 4.52;  // distance of the nodes on the smaller glass, in millimetres

  // Returns the counts of all nodes, row by row. Untouched nodes only have noise.
  std::vector<s16> measure(const std::vector<Finger>& fingers, double gain = 1);

  const u32 rows, columns;
  double pitch = kPitch;
  double noise = 3;  // standard deviation of the noise, in counts
  std::mt19937 random{};
};

}  // namespace soc
