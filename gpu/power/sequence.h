// The steps of switching the GPU on and off.
#pragma once
#include "gpu/protocol/power_record.h"

void kpqPowerHandlePowerUp(GpuPowerRecord& record, u32 state, bool from_recovery);
void kpqPowerHandlePowerDown(GpuPowerRecord& record, GpuPowerRecord::Transition transition, bool stays_off);

// Switches the GPU off. `off` is the number of ticks after which the control loop switches it on again, `was_on` the
// number of ticks for which it was on.
void kpqPowerOffDone(u32 off, u64 was_on, bool stays_off, bool keeps_timers);

// Stops the counters and updates the control loop, then switches the GPU off. Recoveries call this directly, since they
// need no other step of a power-down.
void power_off_gpu(GpuPowerRecord& record, u32 off_ticks, bool stays_off, bool keeps_timers);

void release_power_hold();  // allows the coprocessor to sleep
