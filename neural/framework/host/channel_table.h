// The table that informs the host of each channel's ring.
#pragma once
#include <span>

#include "neural/protocol/boot.h"

// The parameters of a channel. They are kept separately, since the host can change the table's rows.
struct ChannelParameters {
  const char* name;
  ChannelDirection direction;
  u32 doorbell;
  std::span<ChannelEntry> entries;
};

u64 ChannelTableSizeGet(u32* rows);  // total size of table and rings; `rows` receives the number of channels
ChannelRow* ChannelTableCreate(u64 memory);  // returns the table's first row
ChannelParameters channel_parameters(ChannelRow* table, u32 channel);
