// Steps of the bootstrap that an image can replace. They run before any initialised data or zero-fill memory is used.
#pragma once
#include "common/types.h"

extern "C" {
void arm_copy_init_data();          // copies the data segment's initial content if it is stored elsewhere
u32 KSQ_platform_clear_zerofill();  // the result is not used
}
