// Simulated wearers: the light that their wrists reflect, the wrists' acceleration, and the heart rate.
#pragma once
#include <vector>

#include "tools/make_heart_rate_weights/network.h"
#include "tools/make_heart_rate_weights/random.h"

constexpr u32 kFramesPerSecond = 8;  // measurements of the light, per second

// What the network should find, for each second.
struct ExpectedResults {
  std::vector<Lanes>
      heart_rates;           // per minute, averaged over the last six seconds; 0: nobody wears the watch
  std::vector<Lanes> steps;  // per minute; 0: the wearer neither walks nor runs
};

// The distribution from which random people are chosen. The names with "least" and "most" are limits of random numbers.
struct Population {
  float athletes = 0.5f;       // share of people who rest and then train
  float least_max_rate = 140;  // an athlete's heart rate at the greatest effort, per minute

  // Activities after the first one
  float least_activity = 0;                        // 0: rest; above 0.35: movement; above 0.7: running
  float least_duration = 20, most_duration = 200;  // in seconds

  // Shares of the heart rates of other people
  float fitting_rates = 0.65f;     // usual for their activity
  float rates_like_steps = 0.04f;  // a beat with each step
  float rates_like_strides = 0;    // a beat with every second step
  float extreme_rates = 0;         // below 65 or above 165 per minute

  // Changes of the light, compared to those that the pulse causes
  float least_artefacts = 0.2f, most_artefacts = 9;  // caused by movements
  float most_noise = 0.5f;                           // large if the pulse is weak, for example in cold skin
  float most_looseness = 0.4f;                       // variation of the artefacts under a loose strap
};

// Simulates 16 people. `hardness` is the strength of everything that hides the pulse: 0 for nothing, 1 for as much as
// in reality.
ExpectedResults simulate_wearers(Random&, u32 seconds, float hardness, HeartRateNetwork& inputs,
                                 const Population& = {});

// Converts light (for each row, in the units of the network's input) to what the firmware gives to the network.
class LightSignalFilter {
 public:
  Lanes step(Lanes light);

 private:
  static constexpr u32 kSectionCount = 5;
  Lanes last_[kSectionCount][2] = {};
};
