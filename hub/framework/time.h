// Time of the services: microseconds since the chip was started.
#pragma once
#include "kernel/time/timer.h"

constexpr u64 kTicksPerMicrosecond = 24;

inline u64 HMX_timebase_now() { return _ksq_timebase_now(); }
constexpr u64 HMX_ticks_to_us(u64 ticks) { return ticks / kTicksPerMicrosecond; }
constexpr u64 HMX_us_to_ticks(u64 microseconds) { return microseconds * kTicksPerMicrosecond; }
inline u64 HMX_get_time() { return HMX_ticks_to_us(HMX_timebase_now()); }
