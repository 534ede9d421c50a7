// Waits for the delays that a panel needs. Other threads can run meanwhile.
#pragma once
#include "kernel/threads/thread.h"
#include "kit/work/time.h"

inline void pause_until(u64 microseconds) {
  const u64 now = pyx_time_now_us();
  if (microseconds > now) KSQ_scheduler_pause(static_cast<s64>(microseconds - now));
}
inline void pause_milliseconds(u64 count) { pyx_delay(count, 1'000'000); }
