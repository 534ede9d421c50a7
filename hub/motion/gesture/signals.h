// Features of the recent movement of the wrist, mainly from the direction of gravity.
#pragma once
#include "hub/motion/gesture/gesture.h"
#include "hub/motion/gesture/gravity_history.h"
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/statistics.h"

class GestureSignals {
 public:
  void configure(GestureMode mode);
  void restart();            // discards the history of the movement
  void restart_gyroscope();  // discards the history of the gyroscope

  // These functions take samples in g and in degrees a second, and times in microseconds.
  void add_rotation(Vector3 rate, u64 now, GestureMode mode);
  void add(Vector3 acceleration, u64 now, GestureMode mode, const GestureLimits& limits,
           const GestureDetectorState& memory);
  // Computes all features; must be called after add().
  void update_features(GestureMode mode, const GestureDetectorState& memory);

  float mean_pitch() const { return tilts_.mean(); }
  float tilt_of(Vector3 gravity) const;  // in degrees, always positive
  // Returns whether the forearm turns as in a raise. Only valid in the mode kWristRaisesByGyroscope.
  bool is_forearm_turning() const;

  u64 time = 0, gyroscope_time = 0;  // times of the last samples

  // The direction of gravity, smoothed.
  GravityHistory gravity;
  Vector3 recent, recent_variance;  // mean and variance of the last 20 samples
  Vector3 long_mean, long_variance;
  float abs_x = 0;  // absolute value of `recent.x`

  // `magnitudes` contains the magnitude of the acceleration, and `rates` the change of gravity in a second.
  QVRWindowStats<100> magnitudes;
  float mean_magnitude = 0, magnitude_variance = 0;
  VectorWindow<12> rates;
  Vector3 rate;
  float outward_rate = 0;  // rate at which the absolute value of gravity's x component increases
  float rate_spread = 0, rate_most = 0, rate_rest = 0;

  // Angle between the watch's face and the horizontal plane, in degrees: 0 is horizontal, and the sign shows to which
  // side the face leans.
  QVRWindowStats<100> pitches;
  QVRWindowStats<20> pitch_steps;
  float pitch = 0, pitch_variance = 0, pitch_change = 0;
  float initial_pitch() const;  // mean of the first 35 pitches

  float roll_pitch = 0;
  float droop = 0;
  u32 peak_index = 0;  // index in `gravity` at which y is largest
  float peak_y = 0;
  float y_drop = 0;  // decrease of the gravity's y component since its maximum
  // Set if the wrist has turned, although the direction of gravity has hardly changed.
  bool wrist_turned = false;

  // In the mode kWristRaisesByGyroscope: rotation about the forearm (the x axis) in degrees between two samples. In
  // other modes: rotation rate about the y axis.
  QVRWindowStats<50> turns;
  Vector3 rotation;  // last rotation rate without the gyroscope's bias

 private:
  friend class TiltDirection;

  void add_gravity_sample(Vector3 g, float seconds);
  void add_pitch(float degrees);
  Vector3 latest_filtered_gravity() const;
  void update_wrist_raise_shape(const GestureDetectorState& memory);
  bool has_turned(const ArmPosture& posture, float y) const;

  QVRLowPassFilter3 gravity_filter_, gyroscope_bias_;
  QVRWindowStats<10> tilts_;
  double first_pitches_ = 0;
};
