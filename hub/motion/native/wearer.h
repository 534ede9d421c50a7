// Simulates a wearer of the watch: the samples of its sensors, a hundred times a second.
#pragma once
#include <random>

#include "hub/motion/maths/vector.h"
#include "soc/hub/wrist.h"

class Wearer {
 public:
  explicit Wearer(std::vector<soc::Wrist::MovementPhase> phases, u32 seed = 1, soc::WatchPlacement worn = {})
      : wrist(std::move(phases), 0, worn), random_(seed) {}

  struct Sample {
    Vector3 acceleration, rotation, field;  // in g, degrees a second, and microtesla
    u64 time;                               // in microseconds
  };
  template <typename OnSample>
  void simulate(double seconds, OnSample on_sample) {
    for (const u64 end = time + static_cast<u64>(seconds * 1e6); time < end; time += kSampleInterval) {
      const soc::Wrist::Readings readings = wrist.readings_at(static_cast<double>(time) / 1e6);
      on_sample(Sample{add_noise(readings.acceleration, 0.002), add_noise(57.29578 * readings.rotation, 0.1),
                       add_noise(readings.field, 0.3), time});
    }
  }

  const soc::Wrist wrist;
  u64 time = kSampleInterval;

 private:
  static constexpr u64 kSampleInterval = 10'000;

  Vector3 add_noise(soc::Vector v, double noise) {
    std::normal_distribution<double> error(0, noise);
    return {static_cast<float>(v.x + error(random_)), static_cast<float>(v.y + error(random_)),
            static_cast<float>(v.z + error(random_))};
  }
  std::mt19937 random_;
};
