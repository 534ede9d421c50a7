// Performance counters: the host's list of registers and counters to sample. The firmware also changes some of the
// registers when sampling begins.
#pragma once
#include "gpu/protocol/state_area.h"

// Call when sampling begins, and when the GPU is switched on during sampling.
void kpqHALPowerOnRegisterSetup();
void apply_register_entry(const GpuRegisterEntry& entry);  // writes the register as the entry describes
