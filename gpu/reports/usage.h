// How much of the time each data master has work, and how much the GPU as a whole.
#pragma once
#include "common/types.h"

void kpqUsageTimersInit();  // goes on where the host has kept them
void begin_idle(u32 data_master);
void end_idle(u32 data_master);
void kpqUsageReport();  // since the one before
void publish_usage();   // for the time while the GPU is off
