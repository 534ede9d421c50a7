// Chooses the GPU's performance for each control period from its load and its power in the past. A level is in
// hundredths of a performance state. For a level between two states, the GPU runs in each of them for a part of the
// period; for a level below the first state, it is switched off for a part of the period.
//
// Only the power thread may use these functions.
#pragma once
// needs: gpu/performance/load_controller.cpp gpu/performance/power_limiter.cpp gpu/performance/target.cpp
#include "gpu/protocol/power_record.h"

// These functions evaluate the control period that has ended.
void kpqEnergyUpdate(GpuPowerRecord& record, u32 period);  // period: in ticks
// periods: the number of control periods for which the power in `record` counts.
void kpqPowerLimiterUpdate(GpuPowerRecord& record, u32 periods);
void kpqUtilController(GpuPowerRecord& record);

// These functions plan the next control period, and begin it.
void kpqSelectPerformanceTarget(GpuPowerRecord& record);
void kpqApplyPerformanceTarget(GpuPowerRecord& record);

// These functions account for periods in which the GPU was off.
void reset_load(GpuPowerRecord& record);
void relax_power_limit(GpuPowerRecord& record, u32 periods);

void kpqPowerEstimatorProgram(u32 mode, u32 state);
enum PowerEstimatorMode : u32 {
  kStartEstimator = 1,
  kUpdatePerformanceState,
  kRefreshTemperature,
  kReadEnergyCounters
};

// Evaluates the time since the last control period ended, then plans and begins the next one.
void end_control_period(GpuPowerRecord& record);
// Replaces end_control_period() when the GPU is switched on again after `periods` control periods. `periods` is at
// least 1.
void account_for_missed_control_periods(GpuPowerRecord& record, u64 periods);
void arm_control_period_timer(const GpuPowerRecord& record);
void trace_control_values(const GpuPowerRecord& record);

// Sets the performance state that is currently planned, unless the GPU already has it.
void apply_planned_performance_state(GpuPowerRecord& record);
// For a period with two performance states: sets the lower state now, and the upper state later.
void schedule_performance_state_change(GpuPowerRecord& record);
void count_residency(GpuPowerRecord& record);  // adds the time since its last call to the state's total
// Adds the values of the GPU's energy counters to the record. Call before the GPU is switched off, which clears them.
void read_energy_counters(GpuPowerRecord& record);

// These functions store the time at which the GPU becomes busy or idle. The GPU is busy while it is on and has work for
// which its performance matters. Call them when the GPU is switched on or off, and when such work begins or ends.
void record_powered_time(GpuPowerRecord& record, u64 time);
void record_idle_time(GpuPowerRecord& record, u64 time);
