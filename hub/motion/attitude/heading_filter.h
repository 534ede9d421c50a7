// Estimates the attitude with its heading. In the reference frame, x points to magnetic north, y to the west, and z up.
// The heading comes from the compass, from the host after it has recognised a place (visual localisation), or, in a
// vehicle, from the vehicle's course.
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

  // These functions are defined in heading_course.cpp.
  bool updateCourse(const CourseOverGround& course) override;
  void exitCourseMode(const MotionStateRecord& vehicle) override;
  bool isInCourseMode() const override { return uses_course_; }

 private:
  struct Correction {
    QVRMatrix3 h;
    float variance;
    Vector3 innovation;
    float angle;  // angle between the expected and the measured direction
  };
  // Added to the heading's uncertainty after a restart: 75 degrees.
  static constexpr float kMaxExtraUncertainty = 1.3089969f;

  void initialize() override;
  bool is_compass_usable();
  float magneticVariance(float disturbance) const;
  float compass_variance() const;
  bool correct_with_magnetic_field(Vector3 field, u64 time);
  void applyHeadingCorrection(const Correction& correction, bool is_hurried);
  float heading_accuracy();

  bool is_course_recent(u64 time) const;
  bool is_standing_still(const CourseOverGround& course) const;
  void set_course_from_heading();
  bool correct_by_course(float direction, float accuracy);  // in radians
  Vector3 forward_axis() const { return placement_.forward_axis(quatDownAxis(attitude_)); }

  const HeadingInputs& inputs_;
  bool has_heading_ = false;
  // Set by a visual localisation, and cleared by the next correction by the compass.
  bool was_localized_ = false;
  bool was_corrected_ = false;  // whether the compass's last sample corrected the heading
  bool has_restarted_ = false;
  float extra_uncertainty_ =
      kMaxExtraUncertainty;  // extra uncertainty of a heading after a restart, in radians
  u8 calibration_source_ = 0;
  u64 localization_time_ = 0;

  u64 course_time_ = 0;
  float course_ = -1, course_accuracy_ = -1;  // in radians; -1: unknown
  bool uses_course_ = false;
  // If the course differs much from the heading, the attitude may be replaced once instead of being corrected
  // gradually.
  bool may_restart_ = false;
  bool is_stopped_ = false;
  bool calibration_changed_ = false;
  PlacementInVehicle placement_;
};
