// Uses a vehicle's course to correct the heading of a device that is mounted in the vehicle.
#include <algorithm>

#include "common/durations.h"
#include "hub/motion/attitude/heading_filter.h"
#include "hub/motion/attitude/two_vectors.h"
#include "hub/motion/core/log.h"

namespace {
Vector3 direction_of(float course) { return {std::cos(course), -std::sin(course), 0}; }
}  // namespace

bool QVRHeadingFilter::is_course_recent(u64 time) const {
  return course_ >= 0 && inputs_.vehicularMounted && (is_stopped_ || time < course_time_ + kSecond - 1);
}

bool QVRHeadingFilter::is_standing_still(const CourseOverGround& course) const {
  return inputs_.rateWindow.count() && inputs_.rateWindow.mean() < 0.02617994f && course.speed < 0.5f &&
         course.speed_accuracy < 1;
}

// Sets the course to the device's own forward direction.
void QVRHeadingFilter::set_course_from_heading() {
  const Vector3 forward = quatRotate(attitude_, forward_axis());
  course_ = std::atan2(-forward.y, forward.x);
  if (course_ < 0) course_ += 2 * kPi;
  course_accuracy_ = 2 * uncertainty();
}

bool QVRHeadingFilter::updateCourse(const CourseOverGround& course) {
  constexpr float kMinAccuracy = 45, kMinSpeed = 1;
  if (isReady())
    placement_.update(quatDownAxis(attitude_));
  else
    placement_.reset();

  const bool is_valid = course.direction >= 0 && course.speed >= 0;
  if (is_initialized_ && uses_course_ && is_valid) {
    const bool was_stopped = std::exchange(is_stopped_, is_standing_still(course));
    if (is_stopped_) {
      if (was_stopped)
        course_time_ = inputs_.lastGyroTime;
      else
        set_course_from_heading();
      return false;
    }
  }
  if (!is_valid || course.direction_accuracy > kMinAccuracy ||
      course.speed - course.speed_accuracy <= kMinSpeed) {
    course_ = course_accuracy_ = -1;
    return false;
  }
  course_time_ = inputs_.lastGyroTime;
  course_ = course.direction * kRadiansPerDegree;
  course_accuracy_ = course.direction_accuracy * kRadiansPerDegree;
  if (!inputs_.vehicularMounted) return false;
  if (!uses_course_) {
    QVR_LOG("CourseCorrection, Enter courseMode. course_unc,%.2f,speed,%.2f,timestamp,%llu",
            course.direction_accuracy, course.speed, course_time_);
    uses_course_ = may_restart_ = true;
  }
  return correct_by_course(course_, course_accuracy_);
}

bool QVRHeadingFilter::correct_by_course(float direction, float accuracy) {
  constexpr float kFarOff = 0.6981317f;                       // 40 degrees
  constexpr float kSlowTurn = 0.0873f, kTurnRange = 0.7857f;  // in radians a second
  if (!is_initialized_) QVRAttitudeFilter::initialize();
  const Vector3 axis = forward_axis(), ahead = direction_of(direction);
  if (!is_initialized_ || vec3Norm(axis) == 0) return false;

  float variance = std::sin(accuracy) * std::sin(accuracy);
  if (!has_heading_) {
    has_heading_ = initializeState(axis, ahead, variance);
    QVR_LOG("initialize course,%u,q.x,%f,q.y,%f,q.z,%f,q.w,%f", has_heading_, attitude_.x, attitude_.y,
            attitude_.z, attitude_.w);
    return false;
  }
  const Vector3 down = quatDownAxis(attitude_), forward = quatRotate(attitude_, axis);
  const float turning = dot(inputs_.rotationRate, down), angle = angle_between(forward, ahead);
  if (turning > kSlowTurn) variance *= std::clamp((turning - kSlowTurn) / kTurnRange * 400, 1.0f, 400.0f);

  TwoVectorAttitude solution;
  if (may_restart_ && angle > kFarOff &&
      find_attitude_from_two_vectors({axis, ahead, 1}, {down, {0, 0, -1}, 1}, solution)) {
    attitude_ = solution.attitude;
    may_restart_ = false;
    QVR_LOG("CourseCorrection, large correction, deltaH, %.3f", angle * kDegreesPerRadian);
    return true;
  }
  applyHeadingCorrection({quatToMatrix(attitude_, -1) * mat3Skew(-axis), variance, ahead - forward, angle},
                         false);
  return true;
}

void QVRHeadingFilter::exitCourseMode(const MotionStateRecord& vehicle) {
  constexpr u64 kRideEnded = 90 * kSecond, kCourseLost = 1200 * kSecond;
  constexpr u32 kOnFoot = kWalking | kWorkoutWalk | kRunning;
  if (!uses_course_) return;
  const CompassCalibration& compass = inputs_.magCalibration;
  const bool is_mounted = inputs_.vehicularMounted;
  const bool walks = !is_mounted && vehicle.activityCode & kOnFoot && vehicle.valid > 1;
  const bool has_left = inputs_.lastGyroTime > inputs_.vehicleMountTime + kRideEnded;
  const bool has_compass =
      calibration_changed_ && compass.source == kConfirmedFit && compass.confidence >= 0.95f;
  const bool is_lost = inputs_.lastGyroTime > course_time_ + kCourseLost;
  const bool still_rides = is_mounted || (vehicle.mounted && vehicle.mounted_valid);
  const bool has_ended = !still_rides && (has_left || has_compass);
  if (walks || has_ended || is_lost) {
    uses_course_ = false;
    QVR_LOG("CourseCorrection, exit course mode : ped %d vto %d cto %d state %d cal %d", walks, has_left,
            is_lost, has_ended, calibration_changed_);
  }
  calibration_changed_ = false;
}
