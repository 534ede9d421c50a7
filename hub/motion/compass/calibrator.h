// Calibrates the compass: finds the device's own magnetic field from samples in many directions, and decides which
// calibration is used. Restarts after the field was too strong, and after a reported disturbance.
#pragma once
// needs: hub/motion/compass/decisions.cpp
#include "hub/motion/activity/records.h"
#include "hub/motion/compass/history.h"
#include "hub/motion/compass/quality.h"
#include "hub/motion/compass/saturation.h"
#include "hub/motion/compass/still_gravity.h"
#include "hub/motion/core/samples.h"
#include "hub/motion/core/state_machine.h"

class QVRCompassCalibrator {
 public:
  // Called with each calibration that replaces the previous one.
  using Publish = void (*)(void* context, const CompassCalibration& calibration);

  constexpr QVRCompassCalibrator() = default;
  void start(const CompassMeasuringRange& range, Publish publish, void* context);

  void on_compass_sample(const CompassSample& sample);
  void onAccelSample(const AccelerometerSample& sample) { gravity_.update(sample.acceleration, sample.time); }
  void onMotionState(const MotionStateRecord& state);
  void on_disturbance(u64 time) {
    machine_.handleEvent(*this, kReset, {.time = time, .level = Saturation::full});
  }
  void restore(const CompassCalibration& stored) { machine_.handleEvent(*this, kRestored, {.fit = stored}); }

  const CompassCalibration& published() const { return published_; }

 private:
  enum State : u8 { kUncalibrated, kCalibrated, kRefining, kEstimated };
  enum Event : u8 { kFitFound = 1, kFitsAgreed = 2, kReset = 3, kMotionChanged = 4, kRestored = 6 };
  struct EventData {  // data of an event for the state machine
    CompassCalibration fit{};
    u64 time = 0;
    bool is_one_axis = false;
    Saturation level = Saturation::none;
    bool has_motion_begun = false;
  };
  using StateMachine = QVRStateMachine<QVRCompassCalibrator, EventData>;
  static const StateMachine::Transition kTransitions[20];

  // These functions collect samples. They are defined in calibrator.cpp.
  void update_fourth_value_range(const CompassSample& sample);
  void collect_point(const CompassSample& sample);
  bool is_new_direction(Vector3 field) const;
  bool turns_about_one_axis() const;
  void fit_points(u64 time);
  void discard_points();

  // These functions make the state machine's decisions. They are defined in decisions.cpp.
  bool fits_recent_points(const EventData&) const;
  bool is_strong_fit(const EventData&) const;
  bool calibration_contradicts_one_axis_fit(const EventData&) const;
  bool is_better_estimate(const EventData&) const;
  bool calibration_fits_points(const EventData&) const;
  bool is_calibration_stale(const EventData&) const;
  bool is_calibration_weak_and_stale(const EventData&) const;
  bool has_rotation_axis_moved(const EventData&) const;
  bool is_one_axis_fit_confident(const EventData&) const;
  bool has_motion_begun(const EventData& event) const { return event.has_motion_begun; }

  void accept_first_fit(const EventData&);
  void accept_restored_calibration(const EventData& event) { apply_calibration(event.fit); }
  void accept_one_axis_fit(const EventData&);
  void accept_rescored_fit(const EventData&);
  void accept_confirmed_fit(const EventData&);
  void start_refining(const EventData&);
  void restart_collection(const EventData&);
  void reset(const EventData&);
  void reset_and_publish_calibration(const EventData&);
  void apply_calibration(const CompassCalibration& calibration);
  void countReset() { ++resets_; }
  bool is_moving_on_foot() const { return motion_kind_ && is_on_foot_; }

  struct Limits {
    float residual;  // in microtesla
    u32 points;
  };
  static constexpr Limits kLooseFitLimits{4, 16}, kTightFitLimits{2, 32};
  static constexpr float kExpectedField = 48;  // in microtesla
  static constexpr u64 kNever = 0;

  CompassMeasuringRange range_;
  Publish publish_ = nullptr;
  void* context_ = nullptr;

  SaturationDetector saturation_;
  QVRLowPassFilter3 filter_;
  GravityAtRest gravity_;
  // The samples of the field, and for each sample the direction of gravity at its time.
  CalibrationPoints points_, gravity_directions_;
  bool is_one_axis_ = false;
  u64 hold_until_ = 0, reset_holdoff_ = 5'000'000;

  StateMachine machine_{kTransitions};
  Limits limits_ = kLooseFitLimits;
  CalibrationHistory history_;
  CompassCalibration published_ = identity_calibration();
  bool has_agreed_ = false;

  u8 motion_kind_ = 0;
  bool is_on_foot_ = false;
  u64 moved_at_ = kNever, fit_in_motion_at_ = kNever;

  // The following members describe events and samples since the last published calibration.
  u8 resets_ = 0;
  u64 time_ = 0;
  u32 fourth_count_ = 0;
  float newest_ = 0, mean_ = 0, lowest_ = 100, highest_ = -100;
};
