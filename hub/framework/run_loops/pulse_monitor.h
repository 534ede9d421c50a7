// Stops the image when a run loop no longer handles its events: each monitored run loop has to respond ten times a
// second. Code that blocks a run loop on purpose has to pause the monitor.
#pragma once
#include "hub/framework/run_loops/run_loop.h"
#include "kernel/power/power.h"

void HMX_pulse_monitor_watch(RunLoop& run_loop);
void HMX_pulse_monitor_pause();
void HMX_pulse_monitor_resume();  // must be called once for each pause
// Power callback. Pauses the monitor while the coprocessor sleeps: a run loop that was interrupted by the sleep cannot
// respond before the coprocessor is awake again.
void HMX_pulse_monitor_power_changed(void* context, const KSQ_power_change& change);
void HMX_pulse_monitor_set(bool is_paused);  // the host's own switch, independent of the pause counter
