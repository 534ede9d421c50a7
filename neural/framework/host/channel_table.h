// The table that tells the host where each channel's ring is.
#pragma once
#include <span>

#include "neural/protocol/boot.h"

// What we make a channel from. Not what the rows say: they are the host's to change.
struct ChannelPlan {
  const char* name;
  ChannelDirection direction;
  u32 doorbell;
  std::span<ChannelEntry> entries;
};

u64 ChannelTableSizeGet(u32* rows);          // of the table with all rings, wherever it lies
ChannelRow* ChannelTableCreate(u64 memory);  // where it begins in this memory
ChannelPlan channel_plan(ChannelRow* table, u32 channel);
