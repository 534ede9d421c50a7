#include "hub/motion/activity/smoothing.h"

u32 ActivitySmoothing::still_epochs_ = 0;

namespace {
constexpr ActivityCode Resting = kResting, Still = kStill, Moving = kMoving, Walking = kWalking,
                       Running = kRunning, Cycling = kCycling, Light = kLightMovement, Exercise = kExercise,
                       Fast = kRidingInVehicle;

// The next reported activity for each currently reported activity (row) and for the activity that the newest epoch
// resembles (column). One activity changes into another via `Moving`, except between activities on foot.
constexpr struct {
  ActivityCode from, next[ActivitySmoothing::kEventCount];
} kTransitions[] = {
    // columns: moving, walking, running, still, gentle, cycling, exercise, fast
    {Resting, {Moving, Moving, Moving, Resting, Moving, Moving, Moving, Fast}},
    {Still, {Moving, Moving, Moving, Resting, Moving, Moving, Moving, Fast}},
    {Moving, {Moving, Walking, Running, Still, Light, Cycling, Exercise, Fast}},
    {Walking, {Moving, Walking, Running, Moving, Moving, Moving, Exercise, Fast}},
    {Running, {Moving, Walking, Running, Moving, Moving, Moving, Exercise, Fast}},
    {Exercise, {Moving, Walking, Running, Moving, Moving, Moving, Exercise, Fast}},
    {Cycling, {Moving, Moving, Moving, Moving, Moving, Cycling, Moving, Fast}},
    {Light, {Moving, Moving, Moving, Moving, Light, Moving, Moving, Fast}},
    {Fast, {Fast, Moving, Moving, Moving, Fast, Moving, Moving, Fast}},
};

ActivityCode next_activity(ActivityCode from, ActivitySmoothing::Event event) {
  const auto* row = kTransitions;
  while (row->from != from) ++row;
  return row->next[event];
}
}  // namespace

void ActivitySmoothing::smoothEvent(Event event) {
  constexpr u32 kRestEvery = 4, kMaxInterruption = 20;
  const ActivityCode next = next_activity(state_, event);
  if (state_ == kStill && next == kResting && ++still_epochs_ % kRestEvery) return;
  const bool interrupts_walk =
      event == kStillDetected || event == kMovingDetected || event == kLightMovementDetected;
  if (state_ == kWalking && interrupts_walk && interrupted_ < kMaxInterruption) {
    ++interrupted_;
    return;
  }
  if (next == kWalking && state_ != kWalking) interrupted_ = 0;
  state_ = next;
}

ActivitySmoothing::Event ActivitySmoothing::event_for_code(u32 code) {
  if (code & kNotMoving) return kStillDetected;
  if (code & kWalking) return kWalkingDetected;
  if (code & kRunning) return kRunningDetected;
  if (code & kCycling) return kCyclingDetected;
  if (code == kExercise) return kExerciseDetected;
  return code == kLightMovement ? kLightMovementDetected : kMovingDetected;
}
