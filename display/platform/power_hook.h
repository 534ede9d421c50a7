// Called by the kernel's power control before the core idles and after it continues.
#pragma once
#include "common/types.h"

extern bool display_uses_power_hook;  // set by the platform expert; without it, the hook does nothing

void pyx_power_state_hook(u32 state);  // see KSQ_minimum_power_state
