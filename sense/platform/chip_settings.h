// Registers that the start-up sets. Each generation of chips has its own.
#pragma once
#include <span>

#include "kernel/devices/register_patch.h"

extern const std::span<const RegisterPatch> soc_reg_patches;  // before anything else
void route_interrupts();                                      // once the devices run
