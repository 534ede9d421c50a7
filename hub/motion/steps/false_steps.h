// Detects false steps, which are caused by turning pages, playing an instrument, or riding, for example.
#pragma once
#include "hub/motion/activity/front_end.h"
#include "hub/motion/maths/statistics.h"
#include "hub/motion/steps/profile.h"

class QVRFalseStepFilter {
 public:
  explicit QVRFalseStepFilter(const QVRMotionFrontEnd& front_end) : front_end_(front_end) {}

  // Evaluates an epoch. Returns whether its steps must be withdrawn.
  bool evaluate(bool hadSteps, EnergyClass energyClass, const StepProfile& profile);
  void add_rotation_rate(float degrees_per_second, u64 time);  // rotation about the forearm
  void set_false_step_warning(u8 level);  // treats steps as doubtful for five minutes, on the host's request

  enum Flags : u8 {
    kArmRaised = 1,
    kQuiet = 2,
    kHasRotation = 4,
    kRotating = 8,
    kWasRotating = 0x10,
    kFalseStepsLikely = 0x20,
    kFalseStepsVeryLikely = 0x40,
    kFrequentSteps = 0x80
  };
  u8 flags() const { return flags_; }

 private:
  const QVRMotionFrontEnd& front_end_;
  u64 evaluated_ = 0;
  bool still_tilted_ = false;
  RunningVariance turns_;
  QVRRingBuffer<u8, 12> step_epochs_;
  u8 warning_level_ = 0, warning_countdown_ = 0, flags_ = 0;
};
