#include "sense/heart_rate/scheduler/spot_measurement_trigger.h"

#include "sense/heart_rate/results/result.h"
#include "sense/heart_rate/scheduler/scheduler_config.h"

void SpotMeasurementTrigger::clear() {
  motion_.clear();
  last_time_ = 0;
}

const SpotMeasurementTrigger::Evaluation& SpotMeasurementTrigger::evaluate_result(u64 time, u8 motion_count,
                                                                                  bool is_first) {
  if (last_time_ && !continues_previous_result(time - last_time_))
    clear();
  else
    motion_.push(motion_count);
  last_time_ = time;

  u32 sum = 0;
  for (u32 i = 0; i < motion_.count(); ++i) sum += motion_[i];
  Reason trigger = kNone;
  const bool may_be_short = is_first && !kSchedulerConfig.first_spot_measurement_needs_rest;
  if (sum < kMaxSumOfMotionCounts && (motion_.is_full() || may_be_short)) {
    const bool is_due = time >= last_end + period_minutes * 60 * sensing_second;
    if (!is_first)
      trigger = kRegularMeasurement;
    else if (is_due)
      trigger = kFirstMeasurement;
  }
  evaluation_ = {time, trigger, is_first, static_cast<u8>(sum)};
  return evaluation_;
}
