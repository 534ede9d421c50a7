// Notifies the display's hardware of the core's power state. The kernel's power control calls the hook before the core
// idles and after it continues.
#pragma once
#include "common/types.h"

extern bool display_uses_power_hook;  // set by the platform expert; while it is false, the hook does nothing

void pyx_power_state_hook(u32 state);  // `state` is the core's next state, a KSQ_minimum_power_state
