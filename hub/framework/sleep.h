// Waits for hardware without letting the image idle, and detects whether the core has slept.
#pragma once
#include <utility>

#include "kernel/power/power.h"
#include "kernel/threads/thread.h"

inline void HMX_sleep_us(u32 microseconds) {
  const PowerHold awake;
  KSQ_scheduler_pause(microseconds);
}
inline void HMX_sleep_ms(u32 milliseconds) { HMX_sleep_us(milliseconds * 1000); }

// Returns whether the core has slept since the last call. Event handlers call this function: the first event that is
// handled after a sleep is assumed to have woken the core.
inline bool HMX_core_has_slept() {
  static u32 naps = 0;
  const u32 now = _ksq_power_sleep_count();
  return std::exchange(naps, now) != now;
}
