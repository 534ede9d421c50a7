// The table that tells the host where each channel's ring is.
#pragma once
#include <span>

#include "neural/protocol/boot.h"

enum ChannelIndex : u32 {
  kTerminalChannel,    // our texts
  kCommandChannel,     // what the host wants
  kDebugChannel,       // its looks into the framework
  kBuffersInChannel,   // buffers that it lends
  kBuffersOutChannel,  // and gets back
  kMemoryChannel,      // memory that we ask for
  kEventChannel,       // what happened
  kChannels
};
ChannelDirection channel_direction(u32 channel);

u64 ChannelTableSizeGet(u32* rows);          // of the table with all rings, wherever it lies
ChannelRow* ChannelTableCreate(u64 memory);  // where it begins in this memory
// Not as the rows say: they are the host's to change.
std::span<ChannelEntry> channel_entries(ChannelRow* table, u32 channel);
