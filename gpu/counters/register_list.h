// Performance counters: the host's list of GPU registers. Some of them are written once, the others are sampled
// regularly.
#pragma once
#include "gpu/protocol/state_area.h"

void kpqHALPowerOnRegisterSetup();  // call after the GPU was switched on, while the host samples registers
void change_register(const GpuRegisterEntry& entry);  // writes the register as the entry describes
