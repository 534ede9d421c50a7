#include "hub/motion/attitude/heading_filter.h"

#include <algorithm>
#include <limits>

#include "hub/motion/core/log.h"

namespace {
constexpr float kMinVariance = 0.0037184698f;
constexpr float kEpsilon = std::numeric_limits<float>::epsilon();
}  // namespace

void QVRHeadingFilter::reset() {
  QVRAttitudeFilter::reset();
  has_heading_ = was_localized_ = uses_course_ = may_restart_ = is_stopped_ = calibration_changed_ = false;
  localization_time_ = course_time_ = 0;
  extra_uncertainty_ = kMaxExtraUncertainty;
  course_ = course_accuracy_ = -1;
  placement_.reset();
}

// Returns whether the compass is calibrated well enough. If the calibration's source has improved, the heading is
// determined again.
bool QVRHeadingFilter::is_compass_usable() {
  const CompassCalibration& calibration = inputs_.magCalibration;
  const float confidence = calibration.confidence;
  if (calibration.source != calibration_source_) {
    if (calibration.source > calibration_source_ && confidence >= 0.8f) has_heading_ = false;
    calibration_source_ = calibration.source;
    return false;
  }
  switch (calibration.source) {
    case kTurnedAboutOneAxis:
      return confidence > 0.825f && dot(calibration.gravity, quatDownAxis(attitude_)) > 0.94f;
    case kFirstEstimate: return confidence > 0.2704f;
    case kConfirmedFit: return confidence > 0.52f || calibration.agrees_with_history & 1;
    default: return false;
  }
}

float QVRHeadingFilter::compass_variance() const {
  return 0.61685026f * std::exp(-5 * std::fmax(inputs_.magCalibration.confidence - 0.26f, 0));
}
float QVRHeadingFilter::magneticVariance(float disturbance) const {
  const float excess = std::fmax(disturbance - 0.2f, 0), angle = excess > 1 ? kPi / 2 : std::asin(excess);
  return angle * angle + compass_variance() + kMinVariance;
}

bool QVRHeadingFilter::updateMagneticField(Vector3 field, u64 time) {
  return uses_course_ ? is_course_recent(time) && correct_by_course(course_, course_accuracy_)
                      : correct_with_magnetic_field(field, time);
}

void QVRHeadingFilter::applyHeadingCorrection(const Correction& correction, bool is_hurried) {
  const float r = correction.variance, least = 0.01f * correction.angle;
  const Vector3 down = quatDownAxis(attitude_);
  const Vector3 all = udVectorUpdate(covariance_, correction.h, {r, r, r}, correction.innovation);
  Vector3 vertical = dot(down, all) * down;
  const float size = vec3Norm(vertical);
  if (is_hurried && size > kEpsilon && size < least) vertical = least / size * vertical;
  rotate_attitude(vertical);
}

bool QVRHeadingFilter::correct_with_magnetic_field(Vector3 field, u64 time) {
  constexpr u64 kLocalizationHolds = 60'000'000;
  // `kMaxDisturbance` is a fraction of the field's strength, and `kMinLevel` is in microtesla.
  constexpr float kMaxDisturbance = 0.2f, kMinLevel = 4;
  if (!is_compass_usable()) {
    if (!is_initialized_) QVRAttitudeFilter::initialize();
    return false;
  }
  if (!has_heading_) {
    initialize();
    return false;
  }

  const Vector3 seen = vec3Normalize(inputs_.calibrated(field)), down = quatDownAxis(attitude_);
  const Vector3 level = seen - dot(down, seen) * down;
  if (was_localized_ && time < localization_time_ + kLocalizationHolds) return false;
  const auto& scale = inputs_.magCalibration.matrix;
  const float largest_scale = maxAbsComponent({scale[0][0], scale[1][1], scale[2][2]});
  was_corrected_ = std::fabs(inputs_.disturbance) <= kMaxDisturbance &&
                   vec3Norm(level) >= kMinLevel * largest_scale && inputs_.magnetometerValid;
  if (!was_corrected_) return false;

  const Vector3 north = vec3Normalize(level), expected = quatFirstAxis(attitude_);
  applyHeadingCorrection({mat3Skew(expected), magneticVariance(std::fabs(inputs_.disturbance)),
                          north - expected, angle_between(north, expected)},
                         true);
  was_localized_ = false;
  return true;
}

void QVRHeadingFilter::initialize() {
  if (inputs_.magRing.is_full() && inputs_.accelRing.is_full() && is_compass_usable()) {
    const Vector3 field = inputs_.calibrated(inputs_.magRing.mean());
    has_heading_ = initializeState(field, {1, 0, 0}, magneticVariance(std::fabs(vec3Norm(field) - 1)));
    is_initialized_ |= has_heading_;
    QVR_LOG("initialize north,%u,q.x,%f,q.y,%f,q.z,%f,q.w,%f", has_heading_, attitude_.x, attitude_.y,
            attitude_.z, attitude_.w);
  }
  if (!is_initialized_) QVRAttitudeFilter::initialize();
}

bool QVRHeadingFilter::updateVisualLocalization(float variance, u64, QVRQuaternion seen) {
  constexpr float kFarOff = 0.8660254f;  // cosine of 30 degrees
  QVR_LOG("visual localization,measurement,%f,%f,%f,%f", seen.x, seen.y, seen.z, seen.w);
  if (dot(quatFirstAxis(seen), quatFirstAxis(attitude_)) < kFarOff &&
      inputs_.magCalibration.source == kConfirmedFit)
    return true;
  was_localized_ = true;
  localization_time_ = inputs_.lastGyroTime;

  QVRQuaternion error = quatCompose(seen, quatConjugate(attitude_));
  if (error.w < 0) error = quatNormalize({-error.x, -error.y, -error.z, -error.w});
  const float angle = 2 * std::acos(std::fmin(error.w, 1));
  Vector3 correction = udVectorUpdate(covariance_, QVRMatrix3::identity(), {variance, variance, variance},
                                      {error.x, error.y, error.z});
  const float size = vec3Norm(correction);
  if (size > kEpsilon && size < angle) correction = angle / size * correction;
  rotate_attitude(correction);
  return true;
}

// Returns the direction of the device's upper edge. If the device is tilted, this is the direction that the edge would
// have if the device were turned about a horizontal axis until it lies flat.
Heading QVRHeadingFilter::heading() {
  constexpr float kMinTilt = 0.17364818f;  // sine of 10 degrees
  const float worst = has_restarted_ ? 1.5690510f : kPi;
  Heading result{.accuracy = worst * kDegreesPerRadian};
  if (!is_initialized_) return result;

  const Vector3 down = quatDownAxis(attitude_);
  const float level = std::sqrt(down.x * down.x + down.y * down.y), side = down.z > level ? 1 : -1;
  const Vector3 axis = vec3Cross(down, {0, 0, side});
  const float size = vec3Norm(axis);
  Vector3 pointer{0, 1, 0};
  if (size > kMinTilt)
    pointer = quatRotate(quatFromRotationVector(-std::atan2(level, side * down.z) / size * axis), pointer);
  const Vector3 there = quatRotate(attitude_, pointer);
  result.degrees = angleWrap360(std::atan2(-there.y, there.x) * kDegreesPerRadian);
  if (!inputs_.headingFlip) result.degrees = angleWrap360(result.degrees + 180);

  if (has_heading_) result.accuracy = std::fmin(worst, heading_accuracy()) * kDegreesPerRadian;
  if (uses_course_) result.accuracy = std::fmin(2 * uncertainty(), kPi) * kDegreesPerRadian;
  result.is_known = true;
  return result;
}

// Returns the heading's uncertainty in radians. After a restart, an allowance is added, which shrinks with each
// correction by the compass.
float QVRHeadingFilter::heading_accuracy() {
  const float accuracy = 2 * uncertainty() + std::sqrt(compass_variance()) + std::sqrt(kMinVariance);
  if (!has_restarted_) return accuracy;
  const CompassCalibration& calibration = inputs_.magCalibration;
  if (calibration.confidence > 0.52f)
    extra_uncertainty_ = std::clamp(extra_uncertainty_ + (was_corrected_ ? -0.00087266f : 0.000087266f), 0.0f,
                                    kMaxExtraUncertainty);
  else
    extra_uncertainty_ = kPi / 2;
  const bool is_trusted = calibration.source == kTurnedAboutOneAxis || calibration.confidence > 0.81f;
  return accuracy + (is_trusted ? extra_uncertainty_ : kPi / 2);
}
