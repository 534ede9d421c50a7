// Detects gaps: periods without a reliable heart rate although the wearer's activity should allow one.
#pragma once
#include "sense/heart_rate/results/result.h"
#include "sense/heart_rate/scheduler/motion_context.h"

class HeartRateGapDetector {
 public:
  static constexpr u8 kNormalGapDelayMinutes = 3, kShortGapDelayMinutes = 2;
  // update() detects no gap in this number of minutes after the first result since restart(). Usually
  // kNormalGapDelayMinutes. When a gap is detected, the scheduler starts a measurement; if the host ends it by setting
  // HeartRateScheduler::gap_filling_result to 1, kShortGapDelayMinutes applies to the next gap.
  u8 minutes_since_first = kNormalGapDelayMinutes;

#pragma pack(push, 1)
  struct WearingStatistics {
    u64 first, latest, last_confident;
    u16 unconfident_count;
    float state_seconds;
    u16 activity_count_in_half_minute;
  };
#pragma pack(pop)
  static_assert(sizeof(WearingStatistics) == 32);

  bool update(const ArbiterResult& result, const MotionContext& motion, bool uses_second_state);
  const WearingStatistics& wearing_statistics() const { return wear_; }
  void restart() { has_first_ = false; }

 private:
  bool expects_heart_rate(bool uses_second_state) const;

  WearingStatistics wear_{};
  bool has_first_ = false;
};
