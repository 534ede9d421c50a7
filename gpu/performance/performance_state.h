// Performance states: 0 is off, the others are clocks and voltages in ascending order. The power controller changes
// them.
#pragma once
#include "gpu/memory/init_data.h"

inline u32 performance_states() {  // the highest one's number
  constexpr u32 kMost = kGpuPerformanceStates - 1;
  return kpqConfiguration.states < kMost ? kpqConfiguration.states : kMost;
}

extern u32 kpqPerformanceState;     // now; the host sees it too
extern u32 kpqFrequency;            // of the current state, in the host's unit
void set_current_state(u32 state);  // that is what the controller says
bool is_switched_off();             // by the firmware, which has to switch it on again

// Requests a state and waits until it is reached. A change that is still going on comes first, except in mode 1. Who
// waits longer than the limit says so, and goes on waiting.
void kpqPollKlompReg(u32 state, s32 mode, u32 microseconds);

void kpqSetPerformanceState(u32 state);  // and tells the host
void tell_performance(u64 time, u32 flag, u32 second_flag);
