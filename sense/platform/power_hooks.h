// What the image does when its power state changes.
#pragma once
#include "common/types.h"

// The local power callback.
void cpu_power_state_changed(void* context, u32 from, u32 to, u32 route);
