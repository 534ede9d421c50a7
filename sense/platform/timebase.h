// Time in the formats that the host receives.
#pragma once
#include "kernel/time/timer.h"

constexpr u32 kTicksPerSecond = 24'000'000;
inline u64 microseconds_now() { return _ksq_timer_ticks_to_us(_ksq_timebase_now()); }
// Times of samples, frames and results are in a unit that depends on the generation: ticks, or 1/32768 s.
extern const u64 sensing_second;
inline u64 to_sensing_time(u64 count, u64 per_second) {  // converts a time from another unit
  return count / per_second * sensing_second + count % per_second * sensing_second / per_second;
}
inline u64 current_sensing_time() { return to_sensing_time(_ksq_timebase_now(), kTicksPerSecond); }

inline u64 timebase_now_32k() { return _ksq_timebase_now() * 64 / 46875; }  // in units of 1/32768 s
