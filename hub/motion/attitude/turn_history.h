// Measures how far the device has turned within the last 0.3 seconds, using only the gyroscope.
#pragma once
#include "hub/motion/maths/quaternion.h"
#include "hub/motion/maths/ring_buffer.h"

class AttitudeHistory {
 public:
  void resetGyroAttitude() { *this = {}; }
  void add(Vector3 rotation, u64 time);  // rotation since the last sample in radians; time in microseconds

  // Cosine of half the largest angle between an earlier attitude and the current one.
  float cosine_of_half_max_angle() const { return cosine_; }

 private:
  QVRQuaternion attitude_;
  QVRRingBuffer<QVRQuaternion, 10> attitudes_;
  u64 last_ = 0;
  float cosine_ = 1;
};
