// How long the core was awake and asleep. Times are timebase ticks.
#pragma once
#include "common/types.h"

struct DutyCycle {
  void start(u64 now) { woke_at = now; }
  void fall_asleep(u64 now) {
    slept_at = now;
    awake += now - woke_at;
  }
  void wake(u64 now) {
    woke_at = now;
    asleep += now - slept_at;
  }

  u64 awake = 0, asleep = 0;  // in the periods that are over
  u64 woke_at = 0, slept_at = 0;
};
extern DutyCycle _ksq_duty_cycle;  // changed with interrupts masked
