// The glass that fingers touch: what its nodes measure of them.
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
  static constexpr double kPitch = 4.52;  // millimetres from node to node, on the smaller glass

  // Counts, row by row. An untouched node has none but noise.
  std::vector<s16> measure(const std::vector<Finger>& fingers, double gain = 1);

  const u32 rows, columns;
  double pitch = kPitch;
  double noise = 3;  // counts
  std::mt19937 random{};
};

}  // namespace soc
