// Detects falls: finds impacts in the samples of the fast accelerometer, adds features from the slower sensors, and
// evaluates the wearer's movement afterwards with two state machines.
#pragma once
#include "hub/motion/core/commands.h"
#include "hub/motion/fall/arm_features.h"
#include "hub/motion/fall/impact_finder.h"
#include "hub/motion/fall/jolt_finder.h"
#include "hub/motion/fall/recorder.h"
#include "hub/motion/fall/referee.h"
#include "hub/motion/fall/rotation_variation.h"
#include "hub/motion/fall/rotations.h"
#include "hub/motion/fall/statistics.h"

class QVRHMXFall {
 public:
  explicit QVRHMXFall(FallReportReceiver& host);

  void visitConfigure(const Configuration& wanted);
  void set_thresholds(const FallSettings& wanted);
  bool is_on() const { return detects_ || counts_; }
  bool detects_falls() const { return detects_; }

  // These functions take information about the wearer.
  void set_wrist_turned(bool is_turned) { wrist_sign_ = is_turned ? kTurnedWatchSign : 1; }
  void set_user_record_value(float value) { user_record_byte_ = static_cast<u8>(value); }
  void onActivitySessionOverride(const ActivitySession& session);
  void visitWorkoutPauseResumeTransition(u8 transition);
  void add_ride(u32 activity, float distance) { referee_.add_ride(activity, distance); }

  // These functions take sensor samples, in the order of their times.
  void onFastAccel(const AccelerometerSample& sample);
  void onAccel(const AccelerometerSample& sample);
  void onDeviceMotion(const LowRateDeviceMotionSample& entry);
  void onPressureSample(const PressureReading& sample);
  void onStepCount(u32 count, u64 time);
  void add_pressure(const PressureSample& sample) { recorder_.add(sample); }

  // Fall detection needs the rotation rates that the gyroscope measures 200 times a second, after its bias was
  // subtracted. Device motion, which also contains rotation rates, is too inaccurate for a wrist that hardly moves.
  bool needs_gyroscope() const { return is_on() && (is_moving_ || recorder_.is_running() || !is_idle()); }
  void add_rotation(const GyroscopeSample& sample);
  void discard_rotation_rates();  // discards the rotation rates of the gyroscope's previous run

  ImpactHistory history;

 private:
  template <u32 kSize>
  struct SampleBatch {
    std::array<AccelerometerSample, kSize> samples;
    u32 count = 0;

    bool add(const AccelerometerSample& sample) {  // returns whether the batch is full
      samples[count++] = sample;
      if (count < kSize) return false;
      count = 0;
      return true;
    }
  };
  static constexpr u8 kTurnedWatchSign = 255;

  void reset_user_state();
  void handle_impact(FallImpactRecord impact);
  void startRecording(bool strong);
  void simulate_event(u8 event, u64 time);
  void resend_last_fall_report(u8 event, FallAlert alert);
  void send(FallImpactRecord& impact) { reporter_.sendImpact(impact, true, settings_.impactReportMinimum); }
  void remove_finished_impacts();
  void evaluate_impact(FallImpactRecord& impact);
  std::array<FallAlertStateMachine*, 2> alert_state_machines() {
    return {&referee_.general, &referee_.cycling};
  }
  bool is_idle() const { return referee_.general.is_idle() && referee_.cycling.is_idle(); }
  float arm_direction_sign() const { return wrist_sign_ == kTurnedWatchSign ? 1 : -1; }

  FallSettings settings_;
  FallReporter reporter_;
  FallRecorder recorder_;
  FallStatistics statistics_;
  bool detects_ = false, counts_ = false;
  u8 simulated_ = 0;  // event that the host has requested to simulate next

  // Until the host says how the watch is worn, the x axis is assumed to point to the hand, as on a left wrist with the
  // crown on the right.
  u8 wrist_sign_ = kTurnedWatchSign;
  u8 user_record_byte_ = 0;
  bool is_moving_ = false;
  u64 latest_ = 0;  // time of the accelerometer's latest sample

  SampleBatch<ImpactFinder::kBatchSize> fast_;
  SampleBatch<JoltFinder::kBatchSize> slow_;
  ImpactFinder finder_;
  JoltFinder jolts_{history};
  ArmFeatures arm_;
  RotationVariationMeter rotation_variation_;
  bool is_rotation_skipped_ = false;  // alternates with each sample, because only every second sample is used
  RotationTracker rotations_;
  PressureHistory pressures_;
  QVRRingBuffer<FallImpactRecord, 8> impacts_;  // impacts whose features are not complete yet
  QVRHMXFallAlertStateMachineReferee referee_;
};
