// The time as the host is told it.
#pragma once
#include "kernel/time/timer.h"

constexpr u32 kTicksPerSecond = 24'000'000;
inline u64 microseconds_now() { return _ksq_timer_ticks_to_us(_ksq_timebase_now()); }
inline u64 timebase_now_32k() { return _ksq_timebase_now() * 64 / 46875; }  // in 1/32768 s
