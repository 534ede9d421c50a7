// What device motion says about impacts: how the forearm turned around them, and how hard it was pulled down.
#pragma once
#include "hub/motion/core/samples.h"
#include "hub/motion/fall/tilt_turns.h"

class ArmFeatures {
 public:
  // The attitude once more as a matrix, from the device to the reference frame. Sign -1: the x axis points to the elbow.
  void add(const SlowDeviceMotionEntry& entry, const QVRMatrix3& to_reference, float sign);
  void describe(FallImpactRecord& impact, float fast_stop) const;  // what can be known by now

  float tilt() const { return tilts_.newest().degrees; }  // of the forearm, signed by the wrist

  struct Attitude {
    QVRQuaternion attitude;
    u64 time;

    Vector3 forearm() const { return quatRotate(attitude, {1, 0, 0}); }  // in the reference frame
    Vector3 down() const { return quatDownAxis(attitude); }              // as the device sees it
  };
  const QVRRingBuffer<Attitude, 500>& attitudes() const { return attitudes_; }

 private:
  void describe_axis(FallImpactRecord& impact) const;
  void describe_spread(FallImpactRecord& impact) const;
  float fastest_turn(u32 from) const;
  float sideways(u32 from) const;

  QVRRingBuffer<Attitude, 500> attitudes_;
  QVRRingBuffer<float, 140> verticals_;
  TiltHistory tilts_;
  QVRRingBuffer<float, 160> turns_;  // radians
  Vector3 last_forearm_, last_direction_;
};
