// Estimates the device's attitude: the gyroscope measures its changes, and gravity gives the direction of "down".
// Neither measures the heading, which therefore has an arbitrary start value and drifts; QVRHeadingFilter corrects the
// heading with other measurements.
#pragma once
#include "hub/motion/attitude/inputs.h"
#include "hub/motion/compass/calibration_record.h"
#include "hub/motion/maths/covariance.h"

struct Heading {
  bool is_known = false;
  float degrees = -1, accuracy = 180;
};

struct CourseOverGround {
  float direction, direction_accuracy;  // in degrees; -1: unknown
  float speed, speed_accuracy;          // in metres a second
};

class QVRAttitudeFilter {
 public:
  constexpr explicit QVRAttitudeFilter(const QVRHMXDMInputs& inputs) : inputs_(inputs) {}
  virtual void reset();

  // Must be called for each gyroscope sample, before the inputs store the sample.
  void predict(Vector3 gyro, u64 time);
  void predictQuiescent(Quiescence state, u64 time);  // must be called while the gyroscope is off
  bool updateGravity();                               // must be called after each accelerometer sample

  bool isReady() const { return inputs_.biasValid && inputs_.lastGyroTime && is_initialized_; }
  const QVRQuaternion& attitude() const { return attitude_; }
  Vector3 rotationRate() const { return inputs_.rotationRate; }
  Vector3 userAcceleration() const;

  // The update functions correct the attitude, and return whether the correction was applied.
  virtual bool updateMagneticField(Vector3, u64) { return false; }
  virtual bool updateVisualLocalization(float, u64, QVRQuaternion) { return false; }
  virtual bool hasRecentVisualLocalization() const { return false; }
  virtual Heading heading() { return {}; }
  virtual s8 magneticCalibrationLevel() const { return 0; }
  virtual void setContainerRestarted(bool) {}
  virtual void onCompassCalibration(const CompassCalibration&) {}
  virtual bool updateCourse(const CourseOverGround&) { return false; }
  virtual void exitCourseMode(const MotionStateRecord&) {}
  virtual bool isInCourseMode() const { return false; }

 protected:
  virtual void initialize();
  // Computes the attitude from gravity and one horizontal direction, which is given in the device's frame and in the
  // reference frame.
  bool initializeState(Vector3 north_body, Vector3 north_reference, float north_variance);
  void rotate_attitude(Vector3 correction) {
    attitude_ = quatCompose(quatFromRotationVector(correction), attitude_);
  }
  float uncertainty() const;  // in radians

  QVRQuaternion attitude_;
  QVRUDCovariance<3> covariance_ = kUnknownAttitude;  // covariance of small rotations of the device
  bool is_initialized_ = false;

 private:
  struct Gravity {
    Vector3 direction;
    float variance;
  };
  static constexpr QVRUDCovariance<3> kUnknownAttitude{{0.0109f, 0.0109f, 0.0005f}};

  float seconds_since_update(u64 time) const;
  bool restart_after_gap(u64 time);
  void apply_rotation(Vector3 rotation, Vector3 noise);
  bool measure_gravity(Gravity& gravity);
  bool is_static(float& deviation) const;
  bool uses_average_gravity() const { return inputs_.inVehicle && !inputs_.isStaticByAccel(); }
  Vector3 initial_gravity() const;

  const QVRHMXDMInputs& inputs_;
  bool average_restarts_ = false;
  Vector3 average_gravity_;  // filtered direction of gravity, which is rotated along with the device
  u64 average_count_ = 1;
};
