// The rings in which the firmware tells the host something, and the bell for it.
#pragma once
#include "gpu/protocol/init_data.h"

u32 current_context();                   // a GpuContext
u64 now();                               // ticks, as the host counts them
void publish(GpuRing& ring, u32 write);  // what was written before it
void ring_host();
