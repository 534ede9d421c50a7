// Words that the host has us read from the chip. They come together, one read behind the other, until it takes them.
#pragma once
#include "common/types.h"

// 1: it has failed, or there is no room.
u32 orvane_aux_reg_read_append(u32 port, u32 count);
u32 orvane_aux_block_read_append(u32 page, u32 address, u32 count);
void orvane_aux_reg_read_take(u16* out, u32* count);
