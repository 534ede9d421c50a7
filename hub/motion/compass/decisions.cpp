// The conditions in the compass calibrator's state machine, which decide which calibration is used.
#include <algorithm>
#include <utility>

#include "common/durations.h"
#include "hub/motion/compass/calibrator.h"
#include "hub/motion/maths/statistics.h"

constexpr QVRCompassCalibrator::StateMachine::Transition QVRCompassCalibrator::kTransitions[] = {
    {kUncalibrated, kFitFound, kEstimated, nullptr, &QVRCompassCalibrator::accept_first_fit},
    {kUncalibrated, kRestored, kEstimated, nullptr, &QVRCompassCalibrator::accept_restored_calibration},
    {kEstimated, kFitFound, kRefining, &QVRCompassCalibrator::fits_recent_points,
     &QVRCompassCalibrator::accept_confirmed_fit},
    {kEstimated, kFitFound, kRefining, &QVRCompassCalibrator::is_strong_fit,
     &QVRCompassCalibrator::accept_confirmed_fit},
    {kEstimated, kFitFound, kCalibrated, &QVRCompassCalibrator::calibration_contradicts_one_axis_fit,
     &QVRCompassCalibrator::accept_one_axis_fit},
    {kEstimated, kFitFound, kEstimated, &QVRCompassCalibrator::is_better_estimate,
     &QVRCompassCalibrator::accept_first_fit},
    {kRefining, kMotionChanged, kEstimated, &QVRCompassCalibrator::has_motion_begun,
     &QVRCompassCalibrator::restart_collection},
    {kRefining, kFitFound, kRefining, nullptr, &QVRCompassCalibrator::start_refining},
    {kRefining, kFitsAgreed, kRefining, nullptr, &QVRCompassCalibrator::accept_rescored_fit},
    {kCalibrated, kFitFound, kRefining, &QVRCompassCalibrator::is_strong_fit,
     &QVRCompassCalibrator::accept_confirmed_fit},
    {kCalibrated, kFitFound, kRefining, &QVRCompassCalibrator::fits_recent_points,
     &QVRCompassCalibrator::accept_confirmed_fit},
    {kCalibrated, kFitFound, kRefining, &QVRCompassCalibrator::calibration_fits_points,
     &QVRCompassCalibrator::accept_confirmed_fit},
    {kCalibrated, kFitFound, kRefining, &QVRCompassCalibrator::is_calibration_stale,
     &QVRCompassCalibrator::accept_confirmed_fit},
    {kCalibrated, kFitFound, kRefining, &QVRCompassCalibrator::is_calibration_weak_and_stale,
     &QVRCompassCalibrator::accept_confirmed_fit},
    {kCalibrated, kFitFound, kCalibrated, &QVRCompassCalibrator::has_rotation_axis_moved,
     &QVRCompassCalibrator::accept_one_axis_fit},
    {kCalibrated, kFitFound, kCalibrated, &QVRCompassCalibrator::is_one_axis_fit_confident,
     &QVRCompassCalibrator::accept_one_axis_fit},
    {kEstimated, kReset, kUncalibrated, nullptr, &QVRCompassCalibrator::reset_and_publish_calibration},
    {kRefining, kReset, kUncalibrated, nullptr, &QVRCompassCalibrator::reset_and_publish_calibration},
    {kCalibrated, kReset, kUncalibrated, nullptr, &QVRCompassCalibrator::reset_and_publish_calibration},
    {kUncalibrated, kReset, kUncalibrated, nullptr, &QVRCompassCalibrator::reset},
};

namespace {
constexpr u32 kRecentPointCount = 40;  // number of the newest points that are compared with a calibration
constexpr float kMaxFitDeviation = 0.2f;

CompassCalibration with_score(CompassCalibration fit, CalibrationSource source, float reference) {
  fit.source = source;
  score(fit, reference);
  return fit;
}
}  // namespace

bool QVRCompassCalibrator::fits_recent_points(const EventData& event) const {
  constexpr u64 kLong = 3600 * kSecond;
  return fit_in_motion_at_ && event.time - fit_in_motion_at_ <= kLong && !is_moving_on_foot() &&
         mean_deviation(history_.current(), points_, kRecentPointCount) < kMaxFitDeviation;
}

bool QVRCompassCalibrator::is_strong_fit(const EventData& event) const {
  const CompassCalibration& fit = event.fit;
  if (is_moving_on_foot() || event.is_one_axis) return false;
  return fit.probability >= 0.95f || (fit.probability > history_.current().confidence &&
                                      fit.radius_error < 0.2f && fit.probability >= 0.52f);
}

bool QVRCompassCalibrator::calibration_contradicts_one_axis_fit(const EventData& event) const {
  return event.is_one_axis && is_moving_on_foot() &&
         mean_deviation(history_.current(), points_, points_.count()) >= kMaxFitDeviation;
}

bool QVRCompassCalibrator::is_better_estimate(const EventData& event) const {
  return event.fit.confidence >= std::min(0.95f, published_.confidence);
}

bool QVRCompassCalibrator::calibration_fits_points(const EventData& event) const {
  return !is_moving_on_foot() && !event.is_one_axis &&
         mean_deviation(history_.current(), points_, kRecentPointCount) < kMaxFitDeviation;
}

bool QVRCompassCalibrator::is_calibration_stale(const EventData& event) const {
  return !event.is_one_axis && event.time - moved_at_ > 90 * kSecond &&
         event.time - fit_in_motion_at_ > 30 * kSecond;
}

bool QVRCompassCalibrator::is_calibration_weak_and_stale(const EventData& event) const {
  return !event.is_one_axis && history_.current().confidence < 0.05f &&
         event.time - moved_at_ > 20 * kSecond && event.time - fit_in_motion_at_ > 30 * kSecond;
}

bool QVRCompassCalibrator::has_rotation_axis_moved(const EventData& event) const {
  constexpr float kFar = 0.9396926f;  // cosine of 20 degrees
  return event.is_one_axis &&
         (published_.gravity == Vector3() || dot(published_.gravity, event.fit.gravity) < kFar);
}

bool QVRCompassCalibrator::is_one_axis_fit_confident(const EventData& event) const {
  constexpr float kMaxSpread = 25;
  if (!gravity_.is_known()) return false;
  RunningVariance along;
  for (u32 i = 0; i < points_.count(); ++i) welfordUpdate(along, dot(gravity_.direction(), points_.at(i)));
  return along.m2 / static_cast<float>(along.n) <= kMaxSpread &&
         with_score(event.fit, kTurnedAboutOneAxis, kExpectedField).confidence >=
             std::min(0.825f, published_.confidence);
}

void QVRCompassCalibrator::apply_calibration(const CompassCalibration& calibration) {
  published_ = calibration;
  CompassCalibration published = calibration;
  published.resets = std::exchange(resets_, 0);
  published.time = time_;
  published.newest = newest_;
  published.lowest = std::exchange(lowest_, 100);
  published.highest = std::exchange(highest_, -100);
  published.mean = std::exchange(mean_, 0);
  fourth_count_ = 0;
  publish_(context_, published);
}

void QVRCompassCalibrator::accept_first_fit(const EventData& event) {
  apply_calibration(with_score(event.fit, kFirstEstimate, kExpectedField));
}
void QVRCompassCalibrator::accept_one_axis_fit(const EventData& event) {
  apply_calibration(with_score(event.fit, kTurnedAboutOneAxis, kExpectedField));
}
void QVRCompassCalibrator::accept_rescored_fit(const EventData& event) {
  apply_calibration(with_score(event.fit, kConfirmedFit, kExpectedField));
}

void QVRCompassCalibrator::accept_confirmed_fit(const EventData& event) {
  start_refining(event);
  if (!has_agreed_ && history_.current().confidence >= 0.05f) apply_calibration(history_.current());
}

void QVRCompassCalibrator::start_refining(const EventData& event) {
  limits_ = kTightFitLimits;
  has_agreed_ = history_.add_fit(with_score(event.fit, kConfirmedFit, kExpectedField), event.time);
}

void QVRCompassCalibrator::restart_collection(const EventData&) {
  limits_ = kLooseFitLimits;
  discard_points();
  published_.confidence = 0;
}

void QVRCompassCalibrator::reset(const EventData& event) {
  limits_ = kLooseFitLimits;
  discard_points();
  history_.clear(event.level == Saturation::partial);
  history_.clear_current_calibration();
  filter_.restart();
  hold_until_ = event.time + reset_holdoff_;
}

void QVRCompassCalibrator::reset_and_publish_calibration(const EventData& event) {
  reset(event);
  countReset();
  apply_calibration(identity_calibration());
}
