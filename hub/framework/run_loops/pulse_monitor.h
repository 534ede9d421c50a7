// Stops the image when a run loop does not serve its events any more: each watched one has to answer ten times a second.
// Whoever blocks one on purpose pauses the monitor meanwhile.
#pragma once
#include "hub/framework/run_loops/run_loop.h"

void HMX_pulse_monitor_watch(RunLoop& run_loop);
void HMX_pulse_monitor_pause();
void HMX_pulse_monitor_resume();             // once for each pause
void HMX_pulse_monitor_set(bool is_paused);  // by the host, however often it says so
