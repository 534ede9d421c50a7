// The two sequencers: block 0 serves the crown's sensor, block 1 all other chips.
#pragma once
#include "common/types.h"

u32 scm_block_init(u32 block);  // call once; returns all bits set if the block does not exist
