#include "hub/motion/elevation/climb_counter.h"

#include <cmath>

void QVRClimbCounter::restart_measurement() {
  direction_ = fall_run_ = pending_windows_ = 0;
  pending_ = 0;
  walks_ = true;
  rises_ = has_begun_ = false;
}

void QVRClimbCounter::update(u64 time) {
  times_.push(time);
  while (times_.count() && process(times_.at(0))) times_.drop_oldest();
}

bool QVRClimbCounter::process(u64 time) {
  constexpr float kSmoothing = 0.006871376f;
  const auto elevation = track_.elevationAt(time);
  const auto steps = track_.stepsAt(time);
  if (!elevation || !steps) return false;
  Sample now{.elevation = *elevation, .steps = steps->steps, .time = time};
  // During a gap in the samples, the wearer may have been carried, and the weather may have changed.
  if (walks_ && now.time > previous_.time + kMaxSampleGapTime) restart_measurement();
  if (!has_begun_) begin(now);
  filtered_ += (now.elevation - filtered_) * kSmoothing;
  now.filtered = filtered_;
  update_direction(now);
  update_walk(now, steps->period_start);
  count_climb(now);
  previous_ = now;
  return true;
}

void QVRClimbCounter::begin(const Sample& now) {
  filtered_ = last_climb_ = now.elevation;
  previous_ = start_ = walk_ = now;
  walk_.filtered = now.elevation;
  has_begun_ = true;
}

void QVRClimbCounter::update_direction(const Sample& now) {
  constexpr s32 kFalls = 3;
  const bool rises = now.elevation > previous_.elevation, falls = now.elevation < previous_.elevation;
  if (direction_ > 0) {
    if (falls)
      direction_ = 0;
    else
      last_climb_ = now.elevation;
    fall_run_ = falls;
  } else if (rises) {
    if (++direction_ > 0) {
      start_ = now;
      last_climb_ = now.elevation;
    }
    fall_run_ = 0;
  } else if (direction_ < 0) {
    update_descent(now.elevation);
  } else if (fall_run_++ >= kFalls) {
    direction_ = -1;
    update_descent(now.elevation);
  }
}

void QVRClimbCounter::update_descent(float elevation) {
  constexpr float kClearly = 1;
  if (elevation >= last_climb_ - kClearly) return;
  set_filtered_elevation(elevation);
  rises_ = false;
}

// Detects that the wearer was carried, for example in a lift: the next steps after a pause are at another altitude.
// This difference does not count.
void QVRClimbCounter::update_walk(const Sample& now, u64 period_start) {
  constexpr float kCarried = 2;
  const bool has_steps = now.steps != previous_.steps;
  if (!has_steps) {
    walks_ = false;
    return;
  }
  if (!walks_ && walk_.time < period_start) {
    const float then = track_.elevationAt(period_start).value_or(now.elevation);
    if (then < walk_.elevation || then > walk_.elevation + kCarried ||
        std::fabs(filtered_ - walk_.filtered) > kCarried) {
      set_filtered_elevation(then);
      rises_ = false;
    }
  }
  walks_ = true;
  walk_ = now;
  walk_.filtered = filtered_;
}

void QVRClimbCounter::count_climb(const Sample& now) {
  constexpr float kClimb = 2, kSmallClimb = 1;
  const float e = now.elevation;
  climb_rate_ = 0;
  if (direction_ > 0) {
    if (now.time > start_.time && e > start_.elevation)
      climb_rate_ = static_cast<u32>((e - start_.elevation) * 100 /
                                     (static_cast<float>(now.time - start_.time) * 1e-6f));
    if (e > filtered_ + kClimb && walks_) {
      add(e - filtered_);
      add(pending_);
      pending_ = 0;
      pending_windows_ = 0;
      set_filtered_elevation(e);
      rises_ = true;
      start_ = now;
      return;
    }
  } else if (e > filtered_ + kSmallClimb && rises_) {
    if (walks_ || std::fabs(walk_.elevation - e) < kClimb)
      pending_ += e - filtered_;
    else
      rises_ = false;
    set_filtered_elevation(e);
    if (pending_ > kClimb) {
      add(pending_);
      pending_ = 0;
    }
  }
  count_pending_climb();
}

void QVRClimbCounter::count_pending_climb() {
  constexpr s32 kSettles = 11;
  if (pending_ > 0 && pending_windows_++ >= kSettles) {
    add(pending_);
    pending_ = 0;
  }
  if (pending_ == 0) pending_windows_ = 0;
}
