// Waiting until hardware is ready. The image does not idle meanwhile.
#pragma once
#include "kernel/power/power.h"
#include "kernel/threads/thread.h"

inline void HMX_sleep_us(u32 microseconds) {
  const PowerHold awake;
  KSQ_scheduler_pause(microseconds);
}
inline void HMX_sleep_ms(u32 milliseconds) { HMX_sleep_us(milliseconds * 1000); }
