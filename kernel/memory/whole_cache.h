// Maintenance of the complete data cache by set and way.
#pragma once
#include "common/types.h"

extern "C" {
void dcache_op_poc(u32 operation);  // `operation` 1: clean, 2: invalidate, 3: both
}
// Like dcache_op_poc. If bit 0 of `flag` is set, also invalidates the cache.
void arm_do_whole_dcache(u32 operation, u32 flag);
