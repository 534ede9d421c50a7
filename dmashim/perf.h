// Measures how the core spends its time, for the host's statistics.
#pragma once
#include "common/types.h"

void perf_reset();
void perf_busy_begin();
void perf_busy_end();
void perf_idle_begin();
void perf_idle_end();
// Call these when the coprocessor goes to sleep, and when it is awake again.
void perf_sleep_begin();
void perf_sleep_end();
void perf_count_pass();
void perf_count_sleep();
void perf_irq_begin();
void perf_irq_end();
// These two functions also return the current time.
u64 perf_channel_begin(u32 channel, u32 direction);
u64 perf_channel_end(u32 channel, u32 direction);
