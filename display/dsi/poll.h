// Waits for hardware that should respond soon. After `kHardwareTimeout`, the hardware is considered defective, and the
// image stops.
#pragma once
#include "kernel/time/timer.h"
#include "kit/log.h"
#include "kit/work/time.h"

constexpr u64 kHardwareTimeout = 5'000'000;  // microseconds

template <typename Condition>
void poll_until(Condition condition, const char* error_text = "poll reg timeout") {
  for (const u64 start = pyx_time_now_us(); !condition(); _ksq_delay_ticks(1))
    if (pyx_time_now_us() - start > kHardwareTimeout) ZLKPanic(error_text);
}
