#include "hub/motion/compass/disturbance_detector.h"

#include <utility>

#include "common/durations.h"

bool QVRMagneticDisturbanceDetector::update(Vector3 field, u64 time, const CompassMeasuringRange& range) {
  constexpr u64 kSettles = 500'000;
  if (!first_time_) first_time_ = time;
  const bool was_saturated = saturation_.is_saturated();
  const bool is_saturated = saturation_.update(field, range) != Saturation::none;
  if (is_disturbance(field, time, was_saturated)) {
    ++events_;
    event_time_ = time;
    largest_ = {};
  }
  if (is_saturated && !was_saturated) saturated_since_ = time;
  if (!events_ || time - event_time_ <= kSettles || !is_moving_) return false;
  report_.since_event = time - event_time_;
  report_.since_last_report = time - std::exchange(report_time_, time);
  report_.events = std::exchange(events_, 0);
  return true;
}

bool QVRMagneticDisturbanceDetector::is_disturbance(Vector3 field, u64 time, bool was_saturated) {
  constexpr float kSwing = 600;  // in microtesla
  constexpr u64 kLong = 1800 * kSecond, kFirstLook = 3 * kSecond;
  const bool is_saturated = saturation_.is_saturated();
  bool has_ended = false, has_swung = false, lasts_long = false;
  if (was_saturated) {
    if (vec3Norm(field) > vec3Norm(largest_)) largest_ = field;
    has_swung = vec3Norm(largest_ - field) > kSwing;
    has_ended = !is_saturated;
    lasts_long = is_saturated && time - saturated_since_ > kLong && time - report_time_ > kLong &&
                 time - event_time_ > kLong;
  }
  const bool is_repeated = !was_cleaned_ && std::exchange(may_repeat_, false);
  const bool is_first = !event_time_ && time - first_time_ > kFirstLook;
  if (!(has_ended || has_swung || lasts_long || is_repeated || is_first)) return false;
  report_.saturation_ended = has_ended;
  report_.has_swung = has_swung;
  report_.is_saturated_long = lasts_long;
  report_.is_repeated = is_repeated;
  return true;
}

void QVRMagneticDisturbanceDetector::record_demagnetization(bool has_succeeded) {
  was_cleaned_ = has_succeeded;
  if (has_succeeded) may_repeat_ = true;
}
