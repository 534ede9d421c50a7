// The conditions in the compass calibrator's state machine, which decide which calibration is used.
#include <algorithm>
#include <utility>

#include "common/durations.h"
#include "hub/motion/compass/calibrator.h"
#include "hub/motion/maths/statistics.h"

using Self = QVRCompassCalibrator;

constexpr Self::Machine::Transition Self::kTransitions[] = {
    {kUncalibrated, kFit, kEstimated, nullptr, &Self::accept_first},
    {kUncalibrated, kKnown, kEstimated, nullptr, &Self::accept_known},
    {kEstimated, kFit, kRefining, &Self::fits_recent_points, &Self::promote},
    {kEstimated, kFit, kRefining, &Self::is_strong, &Self::promote},
    {kEstimated, kFit, kCalibrated, &Self::contradicts_on_one_axis, &Self::accept_one_axis},
    {kEstimated, kFit, kEstimated, &Self::is_better_estimate, &Self::accept_first},
    {kRefining, kMotionChanged, kEstimated, &Self::has_begun, &Self::restart_collection},
    {kRefining, kFit, kRefining, nullptr, &Self::refine},
    {kRefining, kAgreed, kRefining, nullptr, &Self::accept_rescored},
    {kCalibrated, kFit, kRefining, &Self::is_strong, &Self::promote},
    {kCalibrated, kFit, kRefining, &Self::fits_recent_points, &Self::promote},
    {kCalibrated, kFit, kRefining, &Self::current_fits_points, &Self::promote},
    {kCalibrated, kFit, kRefining, &Self::is_stale, &Self::promote},
    {kCalibrated, kFit, kRefining, &Self::is_weak_and_stale, &Self::promote},
    {kCalibrated, kFit, kCalibrated, &Self::axis_has_moved, &Self::accept_one_axis},
    {kCalibrated, kFit, kCalibrated, &Self::is_confident_on_one_axis, &Self::accept_one_axis},
    {kEstimated, kReset, kUncalibrated, nullptr, &Self::reset_and_publish},
    {kRefining, kReset, kUncalibrated, nullptr, &Self::reset_and_publish},
    {kCalibrated, kReset, kUncalibrated, nullptr, &Self::reset_and_publish},
    {kUncalibrated, kReset, kUncalibrated, nullptr, &Self::reset},
};

namespace {
constexpr u32 kRecent = 40;  // number of the newest points that are compared with a calibration
constexpr float kFits = 0.2f;

CompassCalibration scored(CompassCalibration fit, CalibrationSource source, float reference) {
  fit.source = source;
  score(fit, reference);
  return fit;
}
}  // namespace

bool Self::fits_recent_points(const Occasion& occasion) const {
  constexpr u64 kLong = 3600 * kSecond;
  return fit_in_motion_at_ && occasion.time - fit_in_motion_at_ <= kLong && !is_disturbed() &&
         mean_deviation(history_.current(), points_, kRecent) < kFits;
}

bool Self::is_strong(const Occasion& occasion) const {
  const CompassCalibration& fit = occasion.fit;
  if (is_disturbed() || occasion.is_one_axis) return false;
  return fit.probability >= 0.95f || (fit.probability > history_.current().confidence &&
                                      fit.radius_error < 0.2f && fit.probability >= 0.52f);
}

bool Self::contradicts_on_one_axis(const Occasion& occasion) const {
  return occasion.is_one_axis && is_disturbed() &&
         mean_deviation(history_.current(), points_, points_.count()) >= kFits;
}

bool Self::is_better_estimate(const Occasion& occasion) const {
  return occasion.fit.confidence >= std::min(0.95f, published_.confidence);
}

bool Self::current_fits_points(const Occasion& occasion) const {
  return !is_disturbed() && !occasion.is_one_axis &&
         mean_deviation(history_.current(), points_, kRecent) < kFits;
}

bool Self::is_stale(const Occasion& occasion) const {
  return !occasion.is_one_axis && occasion.time - moved_at_ > 90 * kSecond &&
         occasion.time - fit_in_motion_at_ > 30 * kSecond;
}

bool Self::is_weak_and_stale(const Occasion& occasion) const {
  return !occasion.is_one_axis && history_.current().confidence < 0.05f &&
         occasion.time - moved_at_ > 20 * kSecond && occasion.time - fit_in_motion_at_ > 30 * kSecond;
}

bool Self::axis_has_moved(const Occasion& occasion) const {
  constexpr float kFar = 0.9396926f;  // cosine of 20 degrees
  return occasion.is_one_axis &&
         (published_.gravity == Vector3() || dot(published_.gravity, occasion.fit.gravity) < kFar);
}

bool Self::is_confident_on_one_axis(const Occasion& occasion) const {
  constexpr float kMaxSpread = 25;
  if (!gravity_.is_known()) return false;
  Welford along;
  for (u32 i = 0; i < points_.count(); ++i) welfordUpdate(along, dot(gravity_.direction(), points_.at(i)));
  return along.m2 / static_cast<float>(along.n) <= kMaxSpread &&
         scored(occasion.fit, kAroundOneAxis, kExpectedField).confidence >=
             std::min(0.825f, published_.confidence);
}

void Self::apply(const CompassCalibration& calibration) {
  published_ = calibration;
  CompassCalibration told = calibration;
  told.resets = std::exchange(resets_, 0);
  told.time = time_;
  told.newest = newest_;
  told.lowest = std::exchange(lowest_, 100);
  told.highest = std::exchange(highest_, -100);
  told.mean = std::exchange(mean_, 0);
  fourth_count_ = 0;
  publish_(context_, told);
}

void Self::accept_first(const Occasion& occasion) {
  apply(scored(occasion.fit, kFirstEstimate, kExpectedField));
}
void Self::accept_one_axis(const Occasion& occasion) {
  apply(scored(occasion.fit, kAroundOneAxis, kExpectedField));
}
void Self::accept_rescored(const Occasion& occasion) {
  apply(scored(occasion.fit, kConfirmed, kExpectedField));
}

void Self::promote(const Occasion& occasion) {
  refine(occasion);
  if (!has_agreed_ && history_.current().confidence >= 0.05f) apply(history_.current());
}

void Self::refine(const Occasion& occasion) {
  limits_ = kTight;
  has_agreed_ = history_.offer(scored(occasion.fit, kConfirmed, kExpectedField), occasion.time);
}

void Self::restart_collection(const Occasion&) {
  limits_ = kLoose;
  forget_points();
  published_.confidence = 0;
}

void Self::reset(const Occasion& occasion) {
  limits_ = kLoose;
  forget_points();
  history_.clear(occasion.level == Saturation::slight);
  history_.forget_current();
  hold_until_ = occasion.time + reset_holdoff_;
}

void Self::reset_and_publish(const Occasion& occasion) {
  reset(occasion);
  countReset();
  apply(no_calibration());
}
