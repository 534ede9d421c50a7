// One sequencer serves the crown's sensor (block 0), the other one all other chips.
#pragma once
#include "common/types.h"

u32 scm_block_init(u32 block);  // call once; returns all bits set if the block does not exist
