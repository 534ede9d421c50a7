#include "kit/work/time.h"

#include "kernel/core/interrupts.h"
#include "kernel/threads/thread.h"

void pyx_delay(u64 count, u64 nanoseconds) {
  constexpr u64 kWorthSleeping = 21'000;
  const u64 product = count * nanoseconds;
  const s64 microseconds = static_cast<s64>(product / 1000);
  if (KSQ_are_interrupts_enabled() && product >= kWorthSleeping)
    KSQ_scheduler_pause(microseconds);
  else
    _ksq_delay_ticks(microseconds);
}
