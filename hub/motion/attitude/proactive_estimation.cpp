#include "hub/motion/attitude/proactive_estimation.h"

#include <utility>

#include "hub/motion/activity/activity_code.h"
#include "hub/motion/core/log.h"

void ProactiveBiasEstimation::update(u32 activity, bool is_used, u64 now) {
  const bool is_resting = activity == kResting;
  update_rest_time(is_resting, now);
  if (is_on_) {
    const Event reason = get_stop_reason(is_resting, now);
    if (reason == kNone) return;
    QVR_LOG("[GBE] runProactiveBiasEstimator(): Enable->Off (0x%x,%u,%llu)", activity, is_at_rest_,
            now - enabled_at_);
    is_on_ = false;
    event_ = reason;
    if (reason == kAtRest) enabled_at_ = now;
  } else if (!is_used && is_resting && now - enabled_at_ >= pause_) {
    QVR_LOG("[GBE] runProactiveBiasEstimator(), Off->Enable (%llu)", now);
    is_on_ = true;
    is_at_rest_ = false;
    enabled_at_ = now;
  }
}

ProactiveBiasEstimation::Event ProactiveBiasEstimation::get_stop_reason(bool is_resting, u64 now) const {
  constexpr u64 kMaxInterval = 10'000'001;
  if (now - enabled_at_ >= kMaxInterval) return kTimedOut;
  if (!is_resting) return kMoved;
  return is_at_rest_ ? kAtRest : kNone;
}

void ProactiveBiasEstimation::update_rest_time(bool is_resting, u64 now) {
  constexpr u64 kLong = 900'000'000;
  if (!is_resting) {
    if (std::exchange(is_resting_long_, false))
      QVR_LOG_DETAIL("SENSOR,GyroBiasEstimator,exit relaxed mean mode");
    resting_since_ = 0;
  } else if (!resting_since_) {
    resting_since_ = now;
  } else if (!is_resting_long_ && now - resting_since_ >= kLong) {
    is_resting_long_ = true;
    QVR_LOG_DETAIL("SENSOR,GyroBiasEstimator,enter relaxed mean mode");
  }
}

ProactiveBiasEstimation::Event ProactiveBiasEstimation::pop_event() { return std::exchange(event_, kNone); }
