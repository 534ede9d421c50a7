// What the image does when its power state changes.
#pragma once
#include "kernel/power/power.h"

// The local power callback.
void cpu_power_state_changed(void* context, const KSQ_power_change& change);
