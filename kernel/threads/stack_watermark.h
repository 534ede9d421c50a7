// New stacks are filled with a pattern; how far it is gone shows how much was used.
#pragma once
#include "common/types.h"

void _ksq_stack_fill(u64 base, u64 size);
u64 _ksq_stack_unused_bytes(u64 base, u64 size);  // the high-water mark, counted from the top
