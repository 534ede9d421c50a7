#include "sense/heart_rate/scheduler/gap_detector.h"

#include <algorithm>

#include "sense/heart_rate/scheduler/scheduler_config.h"

namespace {
constexpr u8 kMaxMinutesWithoutConfidence = 3;
}  // namespace

bool HeartRateGapDetector::expects_heart_rate(bool uses_second_state) const {
  constexpr float kMinSecondState = 30, kMinFirstState = 5;
  constexpr u16 kLowCounter = 30, kHighCounter = 120;
  const auto& [first, latest, last_confident, count, seconds, difference] = wear_;
  if (uses_second_state) return seconds >= kMinSecondState;
  return seconds >= kMinFirstState && difference > kLowCounter && difference < kHighCounter;
}

bool HeartRateGapDetector::update(const ArbiterResult& result, const MotionContext& motion,
                                  bool uses_second_state) {
  if (!has_first_) wear_ = {.first = result.time, .last_confident = result.time};
  has_first_ = true;
  wear_.latest = result.time;
  if (result.valid && result.confidence >= kSchedulerConfig.min_confidence) {
    wear_.last_confident = result.time;
    wear_.unconfident_count = 0;
  } else {
    ++wear_.unconfident_count;
  }
  wear_.state_seconds = motion.seconds_in_motion_states(uses_second_state);
  wear_.activity_count_in_half_minute = motion.activity_count_in_half_minute();
  const u64 minute = 60 * sensing_second;
  return result.time - wear_.first > minutes_since_first * minute &&
         result.time - wear_.last_confident >
             std::min(kMaxMinutesWithoutConfidence, minutes_since_first) * minute &&
         expects_heart_rate(uses_second_state);
}
