// Simulated wearers: the light that their wrists reflect, the wrists' acceleration, and the heart rate.
#pragma once
#include <vector>

#include "tools/make_heart_rate_weights/network.h"
#include "tools/make_heart_rate_weights/random.h"

constexpr u32 kFrames = 8;  // measurements of the light, per second

// What the network should find, for each second.
struct Truth {
  std::vector<Lanes>
      heart_rates;           // per minute, averaged over the last six seconds; 0: nobody wears the watch
  std::vector<Lanes> steps;  // per minute; 0: the wearer neither walks nor runs
};

// Simulates 16 people. `hardness` is the strength of everything that hides the pulse: 0 for nothing, 1 for as much as
// in reality.
Truth simulate(Random&, u32 seconds, float hardness, HeartRateNetwork& inputs);

// Converts light (for each row, in the units of the network's input) to what the firmware gives to the network.
class LightFilter {
 public:
  Lanes step(Lanes light);

 private:
  static constexpr u32 kSections = 5;
  Lanes last_[kSections][2] = {};
};
