// Simulates the glass of the touch screen and what its nodes measure.
#pragma once
#include <random>
#include <vector>

#include "common/types.h"

namespace soc {

// Something that touches the glass. Its size grows with its force: up to 4 N, it is a finger, and with 60 N, a palm. In
// between, it is larger than a fingertip, and the raw glass's firmware does not accept it as a touch.
struct Finger {
  double x, y;       // millimetres from the first node
  double force = 1;  // newtons
};

// Interference that adds to the noise of each node. All values are standard deviations in counts.
struct Interference {
  double lines = 0;    // shifts whole rows and columns, for example because of the display below
  double charger = 0;  // enters through a finger with a force of 1 N, and affects the columns that it touches
  double drift = 0;    // shifts all nodes, because the untouched glass has changed
  double spikes = 0;   // affects single nodes, on average one of 50

  bool operator==(const Interference&) const = default;
};

struct TouchGlass {
  static constexpr double kPitch = 4.52;  // distance of the nodes on the smaller glass, in millimetres
  static constexpr double kCountsPerNewton = 1000;  // highest value that a touch with a force of 1 N causes

  // Returns the counts of all nodes, row by row. Untouched nodes only have noise.
  std::vector<s16> measure(const std::vector<Finger>& fingers, double gain = 1);

  const u32 rows, columns;
  double pitch = kPitch;
  double noise = 3;  // standard deviation of the noise, in counts
  Interference interference = {};
  std::mt19937 random{};
};

}  // namespace soc
