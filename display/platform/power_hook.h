// What the power control hears before the core idles and after it goes on.
#pragma once
#include "common/types.h"

extern bool display_uses_power_hook;  // the platform expert decides; nothing happens without

void pyx_power_state_hook(u32 state);  // KSQ_minimum_power_state
