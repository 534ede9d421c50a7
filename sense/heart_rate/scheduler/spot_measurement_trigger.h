// Decides when a longer spot measurement is useful: the wrist has been at rest for a while, and the previous spot
// measurement was long ago.
#pragma once
#include "common/value_ring.h"

class SpotMeasurementTrigger {
 public:
  // A kRegularMeasurement waits for the next time slot, a kFirstMeasurement does not.
  enum Reason : u8 { kNone, kRegularMeasurement, kFirstMeasurement };

#pragma pack(push, 1)
  struct Evaluation {
    u64 time;
    Reason trigger;
    u8 is_first, motion;
  };
#pragma pack(pop)
  static_assert(sizeof(Evaluation) == 11);

  u16 period_minutes = 5;
  u64 last_end = 0;

  // Called with each result. `motion_count`: amount of movement since the previous result.
  const Evaluation& evaluate_result(u64 time, u8 motion_count, bool is_first);
  void clear();

 private:
  static constexpr u8 kMaxSumOfMotionCounts = 5;

  ValueRing<u8, 9> motion_;
  u64 last_time_ = 0;
  Evaluation evaluation_{};
};
