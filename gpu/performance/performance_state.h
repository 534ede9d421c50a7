// Performance states: 0 is off, the others are pairs of clock and voltage in ascending order. The power controller
// changes the state at the firmware's request.
#pragma once
#include "gpu/memory/init_data.h"
#include "gpu/threads/power_state.h"

inline u32 highest_performance_state() {  // returns the number of the highest state
  constexpr u32 kMax = kGpuPerformanceStateCount - 1;
  return kpqConfiguration.states < kMax ? kpqConfiguration.states : kMax;
}

extern u32 kpqFrequency;                        // frequency of the current state, in the host's unit
void set_current_state(u32 state);              // records the state that the power controller reports
bool is_switched_off_by_performance_control();  // whether the GPU is off because the firmware has switched it off

// Requests a state and waits until it is reached. With kAfterPreviousChange, first waits for the end of an earlier
// change. If one of these waits takes longer than `microseconds`, logs that and continues to wait.
enum PerformanceChangeMode : s32 { kAtOnce = 1, kAfterPreviousChange };
void kpqPollKlompReg(u32 state, s32 mode, u32 microseconds);

void kpqSetPerformanceState(u32 state);  // also notifies the host
void post_performance_statistic(u64 time, u32 flag, u32 second_flag);
