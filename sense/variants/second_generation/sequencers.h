// One sequencer serves the crown's sensor, block 0, the other one all other chips.
#pragma once
#include "common/types.h"

u32 scm_block_init(u32 block);  // once; all bits set: there is no such block
