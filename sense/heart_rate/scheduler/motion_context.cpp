#include "sense/heart_rate/scheduler/motion_context.h"

#include <algorithm>

#include "sense/platform/timebase.h"

namespace {
constexpr float kWindowSeconds = 30;

// Returns the groups of motion states that contain this state, see seconds_in_motion_states().
u8 motion_state_group_mask(u32 state) {
  constexpr u8 kFirstGroup = 1, kSecondGroup = 2;
  constexpr u32 kFirstStates = 1 << 3 | 1 << 7, kSecondStates = 1 << 1 | 1 << 3;
  const u32 bit = state < 32 ? 1u << state : 0;
  return static_cast<u8>((kFirstStates & bit ? kFirstGroup : 0) | (kSecondStates & bit ? kSecondGroup : 0));
}
}  // namespace

void MotionContext::push(const MotionEvent& event) {
  if (event.kind == MotionEvent::kActivityCounter) update_activity_counter(event.value);
  if (event.kind == MotionEvent::kMotionState) update_state(event);
}

void MotionContext::update_activity_counter(u32 value) {
  counters_.push(value);
  const u32 before = counters_[0];
  if (!activity_counter_override.is_on)
    activity_counter_override.value = value < before ? 0 : static_cast<u16>(value - before);
  activity_count_in_half_minute_ = activity_counter_override.value;
}

void MotionContext::update_state(const MotionEvent& event) {
  const u64 last = state_override.last_event ? state_override.last_event : event.time;
  state_override.last_event = event.time;
  if (!state_override.is_on) state_override.state = event.value;
  intervals_.push(
      {event.time > last ? static_cast<float>(event.time - last) / static_cast<float>(sensing_second) : 0,
       motion_state_group_mask(state_override.state)});

  float total = 0, sums[2] = {};
  for (u32 i = intervals_.count(); i-- > 0 && total < kWindowSeconds;) {
    const auto& [seconds, bits] = intervals_[i];
    total += seconds;
    for (u32 bit = 0; bit < 2; ++bit)
      if (bits >> bit & 1) sums[bit] += seconds;
  }
  for (u32 bit = 0; bit < 2; ++bit) seconds_[bit] = total >= kWindowSeconds ? sums[bit] : 0;
}
