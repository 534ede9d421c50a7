// Counts single steps, on the axis of the accelerometer that shows them best. An oscillation on this axis counts as a
// step if it comes at the expected time and after enough other oscillations.
#pragma once
#include "hub/motion/activity/front_end.h"
#include "hub/motion/steps/cadence.h"
#include "hub/motion/steps/filters.h"
#include "hub/motion/steps/wheelchair_stroke_filter.h"

class StepCounter {
 public:
  StepCounter(const QVRMotionFrontEnd& front_end, const StepProfile& profile, StepCadence& cadence)
      : front_end_(front_end), profile_(profile), cadence_(cadence) {}

  enum State { kIdle, kCollecting, kCounting, kSteady };

  // Processes the next epoch of the samples in QVRMotionFrontEnd::axes50(). `sample_period` is the interval between two
  // samples in microseconds. Returns the index of the first sample after the epoch.
  u32 processSamples(u64 sample_period);
  void begin_epoch();
  void remove_steps(s32 steps) {
    total_steps_ -= steps;
    bout_start_ = bout_end_;
  }
  void restart();  // the next step is the first of a new sequence
  // Resets the required strength of a step, because the wearer may walk after a run.
  void reset_threshold() { amplitude_threshold_ = cadence_.peakThreshold(); }
  void reset_filter();  // discards the samples in the filter
  // Discards the pending steps and the filter's state, and moves back by one epoch in the window of samples.
  void reset();
  void switch_axis();  // switches to the axis that StepCadence has newly selected

  State state() const { return state_; }
  s32 totalSteps() const { return total_steps_; }
  s32 pendingSteps() const { return pending_; }
  u64 boutStart() const { return bout_start_; }  // time of the first step in this epoch
  u64 boutEnd() const { return bout_end_; }
  float stepping_seconds() const { return seconds(bout_end_ - bout_start_); }

 private:
  static float seconds(u64 microseconds) { return static_cast<float>(microseconds) / 1e6f; }

  bool filter(float sample, float& out);
  void add(float value);
  bool is_arm_swing_slow() const;
  bool has_timed_out() const;
  bool is_interval_plausible(u64 interval) const;
  void reject_swing();
  void accept_arm_swing();
  void adapt_threshold();
  bool is_interval_regular(float expected, bool& has_missed_step);
  u32 confirm_steps(float expected, bool has_missed_step);
  u32 count_steps_in_swing(float expected, bool has_missed_step, u64 last) const;
  void count(u32 steps);
  bool may_count_without_cadence();

  const QVRMotionFrontEnd& front_end_;
  const StepProfile& profile_;
  StepCadence& cadence_;

  WheelchairStrokeFilter arm_gate_;
  CadenceFilter filter_;
  ArmSwingFilter strokes_;
  s32 next_ = 0;  // index of the next sample in the window at 50 Hz
  u64 time_ = 0;  // time of the current sample

  bool armed_ = false;
  float trough_ = 0, crest_ = 0;  // lowest and highest value since the last crossing of the mean; 0: none yet
  float peak_to_peak_ = 0, amplitude_threshold_ = 0.15f;
  u64 last_crossing_ = 0, last_step_ = 0;
  float since_step_ = 0;  // time since the last step, in seconds

  State state_ = kIdle;
  s32 pending_ = 0;
  enum StepTiming : s32 { kEarly = -1, kOnTime, kLate } trend_ = kOnTime;
  float slack_ = 0;  // sum of the seconds by which the last oscillations were too early or too late

  u64 first_pending_ = 0, bout_start_ = 0, bout_end_ = 0;
  s32 total_steps_ = 0;
};
