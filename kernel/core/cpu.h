// Identifies the core and applies its implementation-defined settings.
#pragma once
#include "common/types.h"

// Returns the type of the core, 2 to 14, which determines the settings that it needs.
u32 _ksq_arch_get_core_type();
void _ksq_arch_configure_cpu();
void __stack_chk_guard_setup();
