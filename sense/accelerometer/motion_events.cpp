#include "sense/accelerometer/motion_events.h"

void (*optical_event_push)(const MotionEvent& event);

namespace {
void push(const MotionEvent& event) {
  if (optical_event_push) optical_event_push(event);
}
}  // namespace

void optical_event_hook_mode(u64 time, u32 value) {
  push({MotionEvent::kMotionState, time, value >= 2 && value <= 7 ? value : 0});
}
void optical_event_hook_1(u64 time, u32 value) { push({MotionEvent::kActivityCounter, time, value}); }
void optical_event_hook_2(u64 time, u32 value) { push({MotionEvent::kUnused, time, value}); }
