// Records when the wearer was at rest: for at least fifteen seconds, the forearm was vertical and did not move.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

class RestLog {
 public:
  void add(Vector3 acceleration, u64 time, float min_jerk);
  // Returns whether the wearer was active at any time of this period.
  bool was_active(u64 from, u64 to) const;

 private:
  struct Period {
    u64 start, end;  // the newest period has no end yet
    bool is_active;
  };
  static constexpr u64 kNoEnd = ~u64{0};

  void set_active(bool is_active, u64 time);

  QVRRingBuffer<Vector3, 4> samples_;
  QVRRingBuffer<Period, 10> periods_;
  u32 until_rest_ = 0;
  bool is_active_ = true;
};
