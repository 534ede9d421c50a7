#include "sense/heart_rate/scheduler/motion_context.h"

#include <algorithm>

#include "sense/platform/timebase.h"

namespace {
constexpr float kWindow = 30;  // in seconds

u8 state_bits(u32 state) {
  switch (state) {
    case 1: return 2;
    case 3: return 3;
    case 7: return 1;
    default: return 0;
  }
}
}  // namespace

void MotionContext::push(const MotionEvent& event) {
  if (event.kind == MotionEvent::kCounter) take_counter(event.value);
  if (event.kind == MotionEvent::kState) take_state(event);
}

void MotionContext::take_counter(u32 value) {
  counters_.push(value);
  const u32 before = counters_[0];
  if (!counter_override.is_on) counter_override.value = value < before ? 0 : static_cast<u16>(value - before);
  counter_difference_ = counter_override.value;
}

void MotionContext::take_state(const MotionEvent& event) {
  const u64 last = state_override.last_event ? state_override.last_event : event.time;
  state_override.last_event = event.time;
  if (!state_override.is_on) state_override.state = event.value;
  stretches_.push(
      {event.time > last ? static_cast<float>(event.time - last) / static_cast<float>(sensing_second) : 0,
       state_bits(state_override.state)});

  float total = 0, sums[2] = {};
  for (u32 i = stretches_.count(); i-- > 0 && total < kWindow;) {
    const auto& [seconds, bits] = stretches_[i];
    total += seconds;
    for (u32 bit = 0; bit < 2; ++bit)
      if (bits >> bit & 1) sums[bit] += seconds;
  }
  for (u32 bit = 0; bit < 2; ++bit) seconds_[bit] = total >= kWindow ? sums[bit] : 0;
}
