// Where gravity points while the device is still for a moment.
#pragma once
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/vector_window.h"

class StillGravity {
 public:
  void start() { filter_.configure(0.2f, 0.01f); }
  void update(Vector3 acceleration, u64 time);

  Vector3 direction() const { return direction_; }  // of length 1; nothing: it was never still of late
  bool is_known() const { return direction_ != Vector3(); }
  bool is_perfectly_still() const { return is_perfectly_still_; }  // nobody wears it

 private:
  QVRLowPassFilter3 filter_;
  VectorWindow<16> window_;
  Vector3 direction_;
  u64 time_ = 0;
  bool is_perfectly_still_ = false;
};
