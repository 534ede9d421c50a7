// Handles changes of the image's power state.
#pragma once
#include "kernel/power/power.h"

// The callback for changes of the coprocessor's own power state. It starts the mailbox endpoints when the state "on" is
// reached, and stops them before a sleep. It is not needed for naps: the core keeps its state, and the host's messages
// still reach their endpoints and wake the core.
void cpu_power_state_changed(void* context, const KSQ_power_change& change);
