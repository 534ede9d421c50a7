/*
 * Records since when the condition of each trigger has held. Each motion record first updates the
 * windows for riding, walking and resting, and then the start times, some of which depend on those
 * windows. A long gap between records discards the start times, except that of kAlways.
 */
#include "hub/motion/context/motion_alarms.h"

#include <algorithm>
#include <utility>

#include "common/durations.h"
#include "hub/motion/core/log.h"

// The sample that ends a condition still extends the window: if it holds at 10 and 20 but not at
// 30, the window is 10 to 30. `start` and `end` stay afterwards, so has_left_vehicle can still
// measure a finished ride.
void QVRConditionWindow::update(bool holds, u64 time) {
  active &= time <= end + kMaxSampleGapTime;
  if (holds && !active) start = time;
  if (holds || active) end = time;
  active = holds;
}

void QVRMotionAlarms::arm(u32 trigger, u64 duration) {
  if (trigger < kTriggerCount)
    triggers_[trigger].duration = duration;
  else
    QVR_LOG("Invalid trigger: %d", trigger);
}
void QVRMotionAlarms::clear(u32 trigger) { arm(trigger, kNever); }

void QVRMotionAlarms::reset_user_state() {
  for (Trigger& trigger : triggers_)
    if (&trigger != &triggers_[SetAlarm::kAlways]) trigger.since = kNever;
}

void QVRMotionAlarms::update_conditions(const TimedMotionState& record) {
  // The exchange stores the new time and returns the previous one for the comparison.
  if (record.time > std::exchange(latest_, record.time) + kMaxSampleGapTime) reset_user_state();
  const auto since = [this](u32 trigger) -> u64& { return triggers_[trigger].since; };
  since(SetAlarm::kAlways) = std::min(since(SetAlarm::kAlways), record.time);
  const MotionStateRecord& state = record.state;
  if (!state.valid) return;  // the activity is not known yet
  const u32 activity = state.activityCode;
  const auto is_any = [=](u32 codes) { return (activity & codes) != 0; };
  const bool is_in_vehicle = is_any(0x7300);
  in_vehicle_.update(is_in_vehicle, state.classifyTime);
  on_foot_.update(is_any(kWalking | kWorkoutWalk | kRunning), state.classifyTime);
  resting_.update(activity == kResting || activity == kStill || activity == kMoving || activity == 12,
                  state.classifyTime);

  // Must precede the loop below, which resets kResting when the rest is over. After a rest from 10
  // s, movement at 70 s gets the start time 10 s, so its age is the length of the rest.
  since(SetAlarm::kMovingAfterRest) = state.moving ? since(SetAlarm::kResting) : kNever;
  const struct {
    u32 trigger;
    bool holds;
  } conditions[] = {
      {SetAlarm::kResting, is_any(kResting | kStill)},
      {SetAlarm::kMoving, state.moving != 0},
      {SetAlarm::kWalking, is_any(kWalking)},
      {SetAlarm::kRunning, is_any(kRunning)},
      {SetAlarm::kInVehicle, is_in_vehicle},
      {SetAlarm::kNotInVehicle, !is_in_vehicle},
      {SetAlarm::kOnFootAfterVehicle, has_left_vehicle(on_foot_, 10'000'000)},
      {SetAlarm::kRestingAfterVehicle, has_left_vehicle(resting_, 15'000'000)},
      {SetAlarm::kOnFoot, is_any(kWalking | kWorkoutWalk | kRunning)},
      {SetAlarm::kStanding, state.posture != 0},
      {SetAlarm::kSimulatedPosture, state.simulated_posture >= 2},
  };
  // The minimum keeps the earliest time while a condition holds, as kNever exceeds any real time.
  // Holding at 5 s and 6 s gives 5 s; a break at 7 s resets it.
  for (const auto& [trigger, holds] : conditions)
    since(trigger) = holds ? std::min(since(trigger), record.time) : kNever;
  // Needs the values of kWalking from the loop above. Running without walking leaves the start
  // time unchanged.
  if (!is_any(kRunning))
    since(SetAlarm::kWalkingAndRunning) = kNever;
  else if (since(SetAlarm::kWalking) != kNever)
    since(SetAlarm::kWalkingAndRunning) = record.time;
}

// Returns whether the wearer has ended a ride of more than `min_ride_time` microseconds and has begun the activity of
// `now` less than a minute later.
bool QVRMotionAlarms::has_left_vehicle(const QVRConditionWindow& now, u64 min_ride_time) const {
  if (!now.active || in_vehicle_.end - in_vehicle_.start <= min_ride_time) return false;
  // An activity that began during the ride counts once it has outlasted it: walking from 90 s to
  // 101 s, with the ride over at 100 s.
  if (now.start < in_vehicle_.end) return now.end > in_vehicle_.end;
  return now.start - in_vehicle_.end < kMinute;
}
