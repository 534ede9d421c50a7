// When the wearer was at rest lately: nothing has moved for fifteen seconds, and the arm hung or stood.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

class RestLog {
 public:
  void add(Vector3 acceleration, u64 time, float least_jerk);
  bool was_active(u64 from, u64 to) const;  // all the time; also if nobody knows

 private:
  struct Stretch {
    u64 start, end;  // the last one goes on
    bool is_active;
  };
  static constexpr u64 kGoesOn = ~u64{0};

  void set(bool is_active, u64 time);

  QVRRingBuffer<Vector3, 4> samples_;
  QVRRingBuffer<Stretch, 10> stretches_;
  u32 until_rest_ = 0;
  bool is_active_ = true;
};
