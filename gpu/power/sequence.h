// What is done when the GPU is switched on and off.
#pragma once
#include "gpu/protocol/power_record.h"

void kpqPowerHandlePowerUp(GpuPowerRecord& record, u32 state, bool from_recovery);
void kpqPowerHandlePowerDown(GpuPowerRecord& record, GpuPowerRecord::Transition transition, bool stays_off);

// Takes the GPU off. `off` are the ticks after which the control loop wants it on again, `was_on` those that it was on.
void kpqPowerOffDone(u32 off, u64 was_on, bool stays_off, bool keeps_timers);

// The same, after the counters have stopped and the control loop has noted all that it has to know. A recovery needs no
// more of a power-down.
void power_off(GpuPowerRecord& record, u32 off, bool stays_off, bool keeps_timers);

void release_power_hold();  // the coprocessor may sleep
