// Measures the direction of gravity whenever the device is still for a moment.
#pragma once
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/vector_window.h"

class GravityAtRest {
 public:
  void start() { filter_.configure(0.2f, 0.01f); }
  void update(Vector3 acceleration, u64 time);

  // Returns the direction of gravity as a unit vector, or zero if the device was not still recently.
  Vector3 direction() const { return direction_; }
  bool is_known() const { return direction_ != Vector3(); }
  // Returns whether the device is so still that it cannot be worn.
  bool is_perfectly_still() const { return is_perfectly_still_; }

 private:
  QVRLowPassFilter3 filter_;
  VectorWindow<16> window_;
  Vector3 direction_;
  u64 time_ = 0;
  bool is_perfectly_still_ = false;
};
