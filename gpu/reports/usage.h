// Measures the share of time in which each data master, and the GPU as a whole, has work.
#pragma once
#include "common/types.h"

void kpqUsageTimersInit();  // continues with the values that finish_usage_measurement() has stored
// Call when the host's clock may have changed, while the GPU is off. If the host has set it back, starts new windows.
void restart_usage_if_clock_was_set_back();
void begin_idle_time(u32 data_master);
void end_idle_time(u32 data_master);
void kpqUsageReport();  // reports the usage since the previous report
// Ends the busy time of all data masters, and stores the values in the host's memory. Call before the GPU is switched
// off.
void finish_usage_measurement();
