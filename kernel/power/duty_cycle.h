// How long the core was awake and asleep. Times are as the core counts.
#pragma once
#include "common/types.h"

struct DutyCycle {
  void start(u64 now) { started_at = now; }
  void fall_asleep(u64 now) { slept_at = now; }
  void wake(u64 now) { asleep += now - slept_at; }

  u64 started_at = 0, slept_at = 0;
  u64 asleep = 0;  // in the sleeps that are over; the rest it was awake
};
extern DutyCycle _ksq_duty_cycle;  // changed with interrupts masked
