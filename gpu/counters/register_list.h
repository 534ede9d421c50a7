// The registers that the host has listed: some are changed once, the others sampled by and by.
#pragma once
#include "gpu/protocol/state_area.h"

void kpqHALPowerOnRegisterSetup();                    // whenever the GPU was off, while the host samples
void change_register(const GpuRegisterEntry& entry);  // as it says
