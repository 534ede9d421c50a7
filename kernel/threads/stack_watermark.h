// Measures stack usage: new stacks are filled with a pattern, and the part that no longer has it was used.
#pragma once
#include "common/types.h"

void _ksq_stack_fill(u64 base, u64 size);
u64 _ksq_stack_unused_bytes(u64 base, u64 size);  // despite its name: the most bytes ever in use
