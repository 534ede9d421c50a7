#include "hub/motion/compass/calibrator.h"

#include <algorithm>
#include <utility>

#include "hub/motion/core/log.h"
#include "hub/motion/maths/statistics.h"

void QVRCompassCalibrator::start(const CompassMeasuringRange& range, Publish publish, void* context) {
  range_ = range;
  publish_ = publish;
  context_ = context;
  if (range.limits_magnitude) reset_holdoff_ = 100'000;
  filter_.configure(0.007957747f, 0.01f);
  gravity_.start();
}

void QVRCompassCalibrator::onMotionState(const MotionStateRecord& state) {
  const u8 before = std::exchange(motion_kind_, state.subStateKind);
  is_on_foot_ = state.activityCode & (kWalking | kWorkoutWalk | kRunning);
  if (motion_kind_ != before)
    machine_.handleEvent(*this, kMotionChanged, {.has_motion_begun = motion_kind_ == 1});
}

void QVRCompassCalibrator::on_compass_sample(const CompassSample& sample) {
  if (motion_kind_) moved_at_ = sample.time;
  const Saturation level = saturation_.update(sample.field, range_);
  if (level != Saturation::none)
    machine_.handleEvent(*this, kReset, {.time = sample.time, .level = level});
  else if (sample.time >= hold_until_)
    collect_point(sample);
  update_fourth_value_range(sample);
}

void QVRCompassCalibrator::update_fourth_value_range(const CompassSample& sample) {
  time_ = sample.time;
  newest_ = sample.fourth;
  mean_ += (newest_ - mean_) / static_cast<float>(++fourth_count_);
  lowest_ = std::min(lowest_, newest_);
  highest_ = std::max(highest_, newest_);
}

void QVRCompassCalibrator::collect_point(const CompassSample& sample) {
  const Vector3 field = filter_.update(sample.field);
  if (!is_new_direction(field)) return;
  points_.push(field);
  gravity_directions_.push(gravity_.direction());
  is_one_axis_ = turns_about_one_axis();
  if (points_.count() >= limits_.points) fit_points(sample.time);
}

bool QVRCompassCalibrator::is_new_direction(Vector3 field) const {
  constexpr float kMargin = 60, kSpacing = 16;  // `kMargin` in microtesla; `kSpacing` in squared microtesla
  const float squared = dot(field, field), limit = range_.limit - kMargin;
  if (squared <= 0 || squared > limit * limit || gravity_.is_perfectly_still()) return false;
  for (u32 i = 0; i < points_.count(); ++i) {
    const Vector3 apart = points_.at(i) - field;
    if (dot(apart, apart) <= kSpacing) return false;
  }
  return true;
}

bool QVRCompassCalibrator::turns_about_one_axis() const {
  if (gravity_directions_.count() < limits_.points || !gravity_.is_known()) return false;
  RunningVariance directions, points;
  for (u32 i = 0; i < points_.count(); ++i) {
    welfordUpdate(directions, dot(gravity_.direction(), gravity_directions_.at(i)));
    welfordUpdate(points, dot(gravity_.direction(), points_.at(i)));
  }
  const float n = static_cast<float>(points.n);
  return directions.mean > 0.92f && directions.m2 / n < 0.001f && points.m2 / n < 50;
}

void QVRCompassCalibrator::fit_points(u64 time) {
  constexpr float kWeakest = 8, kStrongest = 90, kMargin = 60;  // in microtesla
  const Sphere sphere = fit_sphere(points_);
  const bool is_sphere = sphere.radius > 0;
  if (!is_sphere) QVR_LOG("invalid radius, bailing!");
  if (const float residual = std::sqrt(sphere.squared_errors / static_cast<float>(points_.count()));
      !(residual < limits_.residual)) {
    discard_points();
    return;
  }
  if (!is_sphere) return;

  EventData event{.fit = make_calibration(sphere, points_, gravity_.direction()),
                  .time = time,
                  .is_one_axis = is_one_axis_};
  if (motion_kind_) fit_in_motion_at_ = time;
  score(event.fit, kExpectedField);
  if (maxAbsComponent(sphere.centre) > range_.limit - kMargin || sphere.radius < kWeakest ||
      sphere.radius > kStrongest)
    return;
  machine_.handleEvent(*this, kFitFound, event);
  if (std::exchange(has_agreed_, false))
    machine_.handleEvent(*this, kFitsAgreed, {.fit = history_.current(), .time = time});
}

void QVRCompassCalibrator::discard_points() {
  points_.clear();
  gravity_directions_.clear();
}
