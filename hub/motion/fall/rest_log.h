// Records when the wearer was at rest: for at least fifteen seconds, the forearm was vertical and did not move.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

class ActivePeriodLog {
 public:
  void add(Vector3 acceleration, u64 time, float min_jerk);
  // Returns whether the wearer was active at any time of this period.
  bool was_active(u64 from, u64 to) const;

 private:
  struct ActivePeriod {
    u64 start, end;  // the newest stretch has no end yet
    bool is_active;
  };
  static constexpr u64 kNoEnd = ~u64{0};

  void set(bool is_active, u64 time);

  QVRRingBuffer<Vector3, 4> samples_;
  QVRRingBuffer<ActivePeriod, 10> stretches_;
  u32 until_rest_ = 0;
  bool is_active_ = true;
};
