// Registers that the start-up code sets. They depend on the chip generation.
#pragma once
#include <span>

#include "kernel/devices/register_patch.h"

extern const std::span<const RegisterPatch> soc_reg_patches;  // register values that are applied first
void route_interrupts();                                      // called when the devices are running
