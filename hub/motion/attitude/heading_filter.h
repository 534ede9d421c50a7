// The attitude with its heading: x of the reference frame points to magnetic north, y west, z up. The compass tells, or
// the host, which has recognised a place, or in a vehicle the way it goes.
#pragma once
// needs: hub/motion/attitude/heading_course.cpp
#include "hub/motion/attitude/attitude_filter.h"
#include "hub/motion/attitude/heading_inputs.h"
#include "hub/motion/attitude/placement.h"

class QVRHeadingFilter final : public QVRAttitudeFilter {
 public:
  constexpr explicit QVRHeadingFilter(const HeadingInputs& inputs)
      : QVRAttitudeFilter(inputs), inputs_(inputs) {}
  void reset() override;

  bool updateMagneticField(Vector3 field, u64 time) override;
  bool updateVisualLocalization(float variance, u64 time, QVRQuaternion seen) override;
  bool hasRecentVisualLocalization() const override { return was_localized_; }
  Heading heading() override;
  s8 magneticCalibrationLevel() const override { return static_cast<s8>(inputs_.magCalibration.source); }
  void setContainerRestarted(bool on) override { has_restarted_ = on; }
  void onCompassCalibration(const CompassCalibration& next) override {
    calibration_changed_ = next.source != inputs_.magCalibration.source;
  }

  // heading_course.cpp
  bool updateCourse(const CourseOverGround& course) override;
  void exitCourseMode(const MotionStateRecord& vehicle) override;
  bool isInCourseMode() const override { return follows_course_; }

 private:
  struct Correction {
    QVRMatrix3 h;
    float variance;
    Vector3 innovation;
    float angle;  // between what was expected and what was seen
  };
  static constexpr float kMostAllowance = 1.3089969f;  // 75 degrees

  void initialize() override;
  bool is_compass_usable();
  float magneticVariance(float disturbance) const;
  float variance_of_confidence() const;
  bool correct_by_field(Vector3 field, u64 time);
  void applyHeadingCorrection(const Correction& correction, bool is_hurried);
  float heading_accuracy();

  bool is_course_recent(u64 time) const;
  bool stands_still(const CourseOverGround& course) const;
  void hold_course();
  bool correct_by_course(float direction, float accuracy);  // radians
  Vector3 forward_axis() const { return placement_.forward_axis(quatDownAxis(attitude_)); }

  const HeadingInputs& inputs_;
  bool knows_north_ = false;
  bool was_localized_ = false;  // since the last correction by the compass
  bool was_corrected_ = false;  // by the compass's last sample
  bool has_restarted_ = false;
  float allowance_ = kMostAllowance;  // for a heading that has just begun, radians
  u8 calibration_source_ = 0;
  u64 localization_time_ = 0;

  u64 course_time_ = 0;
  float course_ = -1, course_accuracy_ = -1;  // radians; -1: none
  bool follows_course_ = false;
  bool may_start_anew_ = false;  // if the course is far from the heading
  bool is_stopped_ = false;
  bool calibration_changed_ = false;
  Placement placement_;
};
