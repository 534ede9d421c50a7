// What the image does when its power state changes.
#pragma once
#include "kernel/power/power.h"

// The local power callback. While the core keeps its state, words of the host still reach their endpoints and wake it.
void cpu_power_state_changed(void* context, const KSQ_power_change& change);
