// Time functions for the display image
#pragma once
#include "kernel/time/timer.h"

inline u64 pyx_time_now_ticks() { return _ksq_timebase_now(); }
inline u64 pyx_time_now_us() { return _ksq_timer_ticks_to_us(_ksq_timebase_now()); }

// Waits for `count` * `nanoseconds` nanoseconds. If this is at least 21 microseconds, other threads run meanwhile.
void pyx_delay(u64 count, u64 nanoseconds);
