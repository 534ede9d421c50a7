// Derives features of an impact from device motion: how the forearm turned, and how hard it was pulled down.
#pragma once
#include "hub/motion/core/samples.h"
#include "hub/motion/fall/tilt_turns.h"

class ArmFeatures {
 public:
  // Adds a sample of device motion. `to_reference` is the attitude as a matrix, from the device's frame to the
  // reference frame. `sign` is -1 if the x axis points to the elbow.
  void add(const LowRateDeviceMotionSample& entry, const QVRMatrix3& to_reference, float sign);
  // Stores those features in `impact` that are already available.
  void fill_features(FallImpactRecord& impact, float fast_stop) const;

  // Returns the tilt of the forearm in degrees; the sign depends on the wrist.
  float tilt() const { return tilts_.newest().degrees; }

  struct Attitude {
    QVRQuaternion attitude;
    u64 time;

    // Returns the direction of the forearm in the reference frame.
    Vector3 forearm_direction() const { return quatRotate(attitude, {1, 0, 0}); }
    // Returns the direction of gravity in the device's frame.
    Vector3 down_direction() const { return quatDownAxis(attitude); }
  };
  const QVRRingBuffer<Attitude, 500>& attitudes() const { return attitudes_; }

 private:
  void fill_axis_features(FallImpactRecord& impact) const;
  void fill_spread_features(FallImpactRecord& impact) const;
  float fastest_turn(u32 from) const;
  float sideways_turn(u32 from) const;

  QVRRingBuffer<Attitude, 500> attitudes_;
  QVRRingBuffer<float, 140> verticals_;
  TiltHistory tilts_;
  QVRRingBuffer<float, 160> turns_;  // in radians
  Vector3 last_forearm_, last_direction_;
};
