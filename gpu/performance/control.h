// The GPU's performance is chosen anew for each control period, from how busy it was and how much power it took. A level
// is in hundredths of a performance state; one between two states is met by taking turns, one below the first state by
// switching the GPU off for a part of the period.
//
// All of this belongs to the power thread.
#pragma once
// needs: gpu/performance/load_controller.cpp gpu/performance/power_limiter.cpp gpu/performance/target.cpp
#include "gpu/protocol/power_record.h"

// Evaluate the period that has ended.
void kpqEnergyUpdate(GpuPowerRecord& record, u32 period);         // ticks
void kpqPowerLimiterUpdate(GpuPowerRecord& record, u32 periods);  // equal ones
void kpqUtilController(GpuPowerRecord& record);

// Plan the one that begins, and begin.
void kpqSelectPerformanceTarget(GpuPowerRecord& record);
void kpqApplyPerformanceTarget(GpuPowerRecord& record);

// Periods without the GPU.
void forget_load(GpuPowerRecord& record);
void relax_power_limit(GpuPowerRecord& record, u32 periods);

void kpqPowerEstimatorProgram(u32 mode, u32 state);
enum EstimatorMode : u32 { kStartEstimator = 1, kChangeState, kRefreshTemperature, kCollectEnergy };

// Evaluates all that has passed since the last period ended, plans and begins the one that now belongs to.
void end_period(GpuPowerRecord& record);
void catch_up(GpuPowerRecord& record, u64 periods);  // at least one
void arm_period_timer(const GpuPowerRecord& record);
void tell_figures(const GpuPowerRecord& record);

// The state that is chosen for now is set, if it is not yet.
void run_at_chosen_state(GpuPowerRecord& record);
void switch_in_time(GpuPowerRecord& record);   // the same between two states, of which the upper comes later
void count_residency(GpuPowerRecord& record);  // until now, in the current state
void collect_energy(GpuPowerRecord& record);   // from the GPU, which forgets it when it is off

// From now on the GPU counts as busy, or not: it is on and has work that matters for its performance. Whoever takes or
// ends such work says so, too.
void note_on(GpuPowerRecord& record, u64 time);
void note_idle(GpuPowerRecord& record, u64 time);
