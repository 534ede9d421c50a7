// Measures stack usage: new stacks are filled with a pattern, and the part without the pattern has been used.
#pragma once
#include "common/types.h"

void _ksq_stack_fill(u64 base, u64 size);
// Despite its name, returns the maximum number of bytes in use.
u64 _ksq_stack_unused_bytes(u64 base, u64 size);
