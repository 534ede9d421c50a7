// Slots whose saturation is watched: the chip shuts their light off when there is too much of it, and we decide when that
// may happen.
#pragma once
#include "sense/front_ends/saturation_history.h"

struct OrvaneSaturation {
  bool is_allowed = true;  // the lights are wanted
  bool has_tripped;
  u8 lock_out_mode;
  SaturationLimits limits{.window = 128, .limit = 1};
  u64 switched_on;  // ticks: when the chip began to watch; 0: never
};
extern OrvaneSaturation orvane_pri_saturation;

void orvane_pri_enable_sync();  // before every write-back
void orvane_pri_sat_monitor(u32 increased);
void orvane_pri_sat_monitor_reset();
void orvane_pri_control_event(u32 on);
u32 orvane_pri_lockout_release(u32 mode);
void orvane_pri_lockout_mode_set(u32 mode);
extern void (*orvane_pri_event_hook)(u64 time, u8 on);
