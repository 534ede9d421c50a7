// Identifies the core and applies its implementation-defined settings.
#pragma once
#include "common/types.h"

u32 _ksq_arch_get_core_type();  // returns 2 to 14
void _ksq_arch_configure_cpu();
void __stack_chk_guard_setup();
