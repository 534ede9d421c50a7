#include "hub/motion/steps/false_steps.h"

void QVRFalseStepFilter::add_rotation_rate(float degrees_per_second, u64 time) {
  if (time >= evaluated_) welfordUpdate(turns_, degrees_per_second);
}

void QVRFalseStepFilter::set_false_step_warning(u8 level) {
  constexpr u8 kEpochs = 123;
  warning_level_ = level;
  warning_countdown_ = kEpochs;
}

bool QVRFalseStepFilter::evaluate(bool hadSteps, EnergyClass energyClass, const StepProfile& profile) {
  constexpr float kDegreesPerRadian = 57.2958f,
                  kSwinging = 7225;  // `kSwinging` is the square of 85 degrees a second
  constexpr u32 kEnoughTurns = 96, kOften = 8;
  if (warning_countdown_ && --warning_countdown_ == 0) warning_level_ = 0;

  const Vector3 variances = front_end_.axes100().variances();
  const bool is_raised = front_end_.arm_tilt() * kDegreesPerRadian > 15;
  const bool is_quiet = variances.x + variances.y + variances.z < 1.96f;
  const bool has_turns = turns_.n >= kEnoughTurns;
  const bool is_turning = has_turns && turns_.m2 / static_cast<float>(turns_.n - 1) > kSwinging;
  turns_ = {};
  evaluated_ = front_end_.time();

  const bool was_still_tilted = still_tilted_;
  still_tilted_ = is_raised && is_quiet && is_turning;
  step_epochs_.push(hadSteps);
  const bool is_often_stepping = step_epochs_.total() > kOften;

  const bool flag[] = {is_raised,          is_quiet,         has_turns,
                       is_turning,         was_still_tilted, warning_level_ == 1,
                       warning_level_ > 1, is_often_stepping};
  flags_ = 0;
  for (u32 i = 0; i < std::size(flag); ++i) flags_ |= flag[i] << i;

  if (profile.is_workout()) return profile.expects_false_steps(energyClass);
  return (still_tilted_ && was_still_tilted && !is_often_stepping && !profile.alternateProfile()) ||
         (warning_level_ >= 2 && energyClass != kNoVibration);
}
