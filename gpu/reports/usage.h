// Measures the share of time in which each data master, and the GPU as a whole, has work.
#pragma once
#include "common/types.h"

void kpqUsageTimersInit();  // continues with the values that publish_usage() has stored
void begin_idle(u32 data_master);
void end_idle(u32 data_master);
void kpqUsageReport();  // reports the usage since the previous report
void publish_usage();   // stores the values for the host before the GPU is switched off
