// How the device has turned within the last 0.3 seconds, by its gyroscope alone.
#pragma once
#include "hub/motion/maths/quaternion.h"
#include "hub/motion/maths/ring_buffer.h"

class TurnHistory {
 public:
  void resetGyroAttitude() { *this = {}; }
  void add(Vector3 rotation, u64 time);  // since the last sample; radians, microseconds

  float cosine() const { return cosine_; }  // of half the largest turn between then and now

 private:
  QVRQuaternion attitude_;
  QVRRingBuffer<QVRQuaternion, 10> attitudes_;
  u64 last_ = 0;
  float cosine_ = 1;
};
