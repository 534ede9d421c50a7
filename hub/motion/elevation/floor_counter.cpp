#include "hub/motion/elevation/floor_counter.h"

namespace {
constexpr u64 kWindowDuration = 2'560'000;  // in microseconds
constexpr float kWindowSeconds = 2.56f;
}  // namespace

void QVRFloorCounter::set_workout(u8 kind, u32 details) {
  is_non_walking_workout_ = kind != kNoWorkout && !is_walking_workout(kind) && !(kind == 14 && details == 68);
}

void QVRFloorCounter::set_steps_unreliable(bool on) {
  has_unreliable_steps_ = on;
  doubtful_windows_ = 123;
}

void QVRFloorCounter::restart() {
  up_ = {.floors = floors_up()};
  down_ = {.floors = floors_down()};
  direction_ = 0;
  was_quick_ = has_unreliable_steps_ = false;
  doubtful_windows_ = 0;
  start_steps_ = 0;
  start_elevation_ = 0;
  climb_windows_ = stalled_windows_ = level_windows_ = 0;
  rates.clear();
}

void QVRFloorCounter::update(u64 time) {
  // A climb can be evaluated this many windows after its end, when the wearer may already have started a workout.
  constexpr u32 kMaxEvaluationDelay = 8;
  if (doubtful_windows_ && --doubtful_windows_ == 0) has_unreliable_steps_ = false;
  workout_windows_ = is_non_walking_workout_ ? workout_windows_ + 1 : 0;
  if (workout_windows_ > kMaxEvaluationDelay) flags |= kNonWalkingWorkout;
  if (has_unreliable_steps_) flags |= kUnreliableSteps;
  times_.push(time);
  while (times_.count() && process(times_.at(0))) times_.drop_oldest();
}

// Processes the step record with this time. Returns false if the elevation track does not yet contain the altitude and
// the steps for it.
bool QVRFloorCounter::process(u64 time) {
  const auto now = track_.elevationAt(time), before = track_.elevationAt(time - 2 * kWindowDuration);
  const auto steps = track_.stepsAt(time - 2 * kWindowDuration);
  if (!now || !before || !steps) return false;
  if (direction_)
    update_while_climbing(*now - *before, steps->steps, *before, time);
  else
    update_on_level_ground(*now - *before, steps->steps, time);
  return true;
}

void QVRFloorCounter::update_on_level_ground(float change, u32 steps, u64 time) {
  constexpr s32 kLong = 22;
  constexpr float kClimbs = 0.75f;
  if (level_windows_++ >= kLong) clear_partial_floors();
  if (std::fabs(change) > kClimbs)
    start(steps, track_.elevationAt(time - 4 * kWindowDuration).value_or(0), change > 0 ? 1 : -1);
}

void QVRFloorCounter::update_while_climbing(float change, u32 steps, float elevation, u64 time) {
  constexpr float kContinues = 0.5f, kTurns = -0.75f;
  constexpr s32 kMayStall = 2;
  const float progress = change * direction_;
  ++climb_windows_;
  if (progress > kContinues) {
    was_quick_ |= rates.max_rate() > kFastClimbRate;
    stalled_windows_ = 0;
    const float gain = evaluate(steps, elevation);
    if (gain > kFloorHeight && gain > current_totals().best) current_totals().best = gain;
  } else if (progress < kTurns) {
    const float turn = direction_ > 0 ? track_.max_altitude() : track_.min_altitude();
    const s8 back = static_cast<s8>(-direction_);
    commit(steps, turn);
    clear_partial_floors();
    start(steps, turn, back);
  } else if (stalled_windows_++ >= kMayStall) {
    climb_windows_ -= 1 + kMayStall;
    const auto then = track_.stepsAt(time - 3 * kWindowDuration);
    commit(then ? then->steps : steps, elevation);
    direction_ = 0;
    level_windows_ = 0;
  }
}

void QVRFloorCounter::start(u32 steps, float elevation, s8 direction) {
  direction_ = direction;
  start_steps_ = steps;
  start_elevation_ = elevation;
  stalled_windows_ = 0;
  climb_windows_ = 2;
  was_quick_ = rates.max_rate() > kFastClimbRate;
  climb_events_.push(kClimbBegun);
}

// Returns the climbed metres, or 0 if the climb does not count. Stairs need a minimum number of steps for each metre
// and a minimum speed.
float QVRFloorCounter::evaluate(u32 steps, float elevation) {
  constexpr float kMinClimb = 2, kMinRate = 0.12f;
  constexpr u16 kPreventing =
      kClimbStartedTooFast | kClimbTooLow | kIsWet | kUnreliableSteps | kNonWalkingWorkout;
  const float change = elevation - start_elevation_, climbed = std::fabs(change);
  const float steps_per_metre =
      std::fabs(static_cast<float>(static_cast<s32>(steps - start_steps_)) / change);
  const float rate = std::fabs(change / (static_cast<float>(climb_windows_) * kWindowSeconds));
  const float min_steps = change >= 0 ? 2.73f : 3.3f;
  if (climb_windows_ <= 4 && was_quick_) flags |= kClimbStartedTooFast;
  if (climbed < kMinClimb) flags |= kClimbTooLow;
  if (steps_per_metre < min_steps) flags |= kTooFewSteps;
  if (rate < kMinRate) flags |= kClimbTooSlow;
  const bool counts = steps_per_metre > min_steps && rate > kMinRate && !(flags & kPreventing);
  return counts ? climbed : 0;
}

void QVRFloorCounter::commit(u32 steps, float elevation) {
  constexpr float kReportedChange = 2;
  DirectionTotals& totals = current_totals();
  const float gain = std::fmax(evaluate(steps, elevation), totals.best);
  if (gain > 0) add(totals, gain);
  totals.best = 0;
  climb_windows_ = 0;
  if (std::fabs(elevation - start_elevation_) > kReportedChange) climb_events_.push(kClimbEnded);
}

void QVRFloorCounter::add(DirectionTotals& totals, float gain) {
  const bool is_remainder = gain >= kFloorHeight;
  totals.floors += count_whole_floors(gain);
  gain -= static_cast<float>(count_whole_floors(gain)) * kFloorHeight;
  if (is_remainder && gain <= kFloorHeight / 2) {
    totals.partial += gain;
    if (totals.partial <= kFloorHeight) return;
    ++totals.floors;
    totals.partial -= kFloorHeight;
  } else if (const float advance = totals.partial - (kFloorHeight - gain); advance > -kFloorHeight) {
    totals.partial = advance;
    ++totals.floors;
  } else {
    totals.partial += gain;
  }
}
