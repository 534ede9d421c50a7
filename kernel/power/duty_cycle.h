// The time that the core was awake and asleep, in ticks of the core's counter.
#pragma once
#include "common/types.h"

struct DutyCycle {
  void start(u64 now) { started_at = now; }
  void begin_sleep(u64 now) { slept_at = now; }
  void wake(u64 now) { asleep += now - slept_at; }

  u64 started_at = 0, slept_at = 0;
  u64 asleep = 0;  // total of the completed sleeps; the core was awake during the remaining time
};
extern DutyCycle _ksq_duty_cycle;  // only changed with interrupts masked
