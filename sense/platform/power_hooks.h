// Handles changes of the image's power state.
#pragma once
#include "kernel/power/power.h"

// The callback for local power changes. While the core keeps its state, the host's messages still reach their endpoints
// and wake the core.
void cpu_power_state_changed(void* context, const KSQ_power_change& change);
