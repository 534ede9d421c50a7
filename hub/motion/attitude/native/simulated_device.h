// Simulates the sensors of a device on a wrist: 200 samples of the gyroscope a second, and half as many of the other
// sensors.
#pragma once
#include "hub/motion/attitude/inputs.h"
#include "soc/hub/wrist.h"

class SimulatedWatchMotion {
 public:
  static constexpr u32 kSampleInterval = 5000;
  static constexpr Vector3 kGyroBias{0.02f, -0.01f,
                                     0.015f};  // the gyroscope's bias, which is passed to the inputs

  struct Sample {
    Vector3 rate, acceleration, field;  // in radians a second, g, and microtesla
    u64 time;
    bool is_slow;  // the slower sensors (accelerometer and compass) have a sample, too
  };

  explicit SimulatedWatchMotion(QVRHMXDMInputs& inputs) : inputs_(inputs) {}

  void set_movements(std::vector<soc::Wrist::MovementPhase> phases) {
    wrist_ = soc::Wrist(std::move(phases));
    time_ = 0;
    inputs_.onGyroBias({.bias = kGyroBias, .variance = {1e-7f, 1e-7f, 1e-7f}, .is_ready = true});
  }

  template <typename OnSample>
  void simulate(double seconds, OnSample on_sample) {
    for (const u64 end = time_ + static_cast<u64>(seconds * 1e6); time_ < end;) {
      time_ += kSampleInterval;
      const auto readings = wrist_.readings_at(static_cast<double>(time_) * 1e-6);
      on_sample(Sample{to_vector3(readings.rotation) + kGyroBias, to_vector3(readings.acceleration),
                       to_vector3(readings.field), time_, time_ % (2 * kSampleInterval) == 0});
    }
  }

  u64 time() const { return time_; }
  // These functions return the true direction of "down" in the device's frame, and the true heading of its upper edge
  // in degrees.
  Vector3 down() const { return to_vector3(rotate(inverse(orientation()), {0, 0, -1})); }
  double heading() const {
    const soc::Vector edge = rotate(orientation(), {0, 1, 0});
    return std::atan2(-edge.y, edge.x) * 180 / 3.14159265358979;
  }

 private:
  static Vector3 to_vector3(soc::Vector v) {
    return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
  }
  soc::Quaternion orientation() const { return wrist_.pose(static_cast<double>(time_) * 1e-6).orientation; }

  QVRHMXDMInputs& inputs_;
  soc::Wrist wrist_;
  u64 time_ = 0;
};
