#include "neural/framework/host/channel_table.h"

#include <cstring>

#include "kernel/memory/page.h"

namespace {
constexpr u64 kAlignment = 64;

constexpr struct {
  const char* name;
  ChannelDirection direction;
  u32 entries;
} kChannelTable[kChannels] = {
    {"TERMINAL", kFirmwareNotifies, 768}, {"IO", kHostRequests, 8},
    {"DEBUG", kHostRequests, 8},          {"BUF_H2T", kHostRequests, 64},
    {"BUF_T2H", kFirmwareRequests, 64},   {"SHAREDMALLOC", kFirmwareRequests, 8},
    {"IO_T2H", kFirmwareRequests, 8},
};

// Returns the offset of the given channel's ring in the table. For the channel kChannels, this is the size of all rows
// and rings.
constexpr u64 ring_offset(u32 channel) {
  u64 offset = sizeof(ChannelRow) * kChannels;
  for (u32 i = 0; i < channel; ++i) offset += kChannelTable[i].entries * sizeof(ChannelEntry);
  return offset;
}
constexpr u64 kTableSize = ring_offset(kChannels) + kAlignment;
static_assert(kTableSize == 61248);
}  // namespace

u64 ChannelTableSizeGet(u32* rows) {
  *rows = kChannels;
  return kTableSize;
}

ChannelRow* ChannelTableCreate(u64 memory) {
  auto* const rows = reinterpret_cast<ChannelRow*>(round_up(memory, kAlignment));
  for (u32 i = 0; i < kChannels; ++i) {
    const auto& channel = kChannelTable[i];
    std::strncpy(rows[i].name, channel.name, sizeof rows[i].name);
    rows[i].direction = channel.direction;
    rows[i].identifier = i;
    rows[i].entry_count = channel.entries;
    rows[i].entries = reinterpret_cast<u64>(rows) + ring_offset(i);
  }
  return rows;
}

ChannelPlan channel_plan(ChannelRow* table, u32 channel) {
  const auto& row = kChannelTable[channel];
  auto* const entries = reinterpret_cast<ChannelEntry*>(reinterpret_cast<u64>(table) + ring_offset(channel));
  return {row.name, row.direction, channel, {entries, row.entries}};
}
