// The table that tells the host where each channel's ring is.
#pragma once
#include "neural/protocol/boot.h"

u64 ChannelTableSizeGet(u32* rows);          // of the table with all rings, wherever it lies
ChannelRow* ChannelTableCreate(u64 memory);  // where it begins in this memory
