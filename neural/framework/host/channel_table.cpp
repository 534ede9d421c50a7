#include "neural/framework/host/channel_table.h"

#include <cstring>

#include "kernel/memory/page.h"

namespace {
constexpr u64 kRingAlignment = 64;

constexpr struct {
  const char* name;
  ChannelDirection direction;
  u32 entries;
} kChannelTable[kChannelCount] = {
    {"TERMINAL", kNotificationsFromFirmware, 768},
    {"IO", kRequestsFromHost, 8},
    {"DEBUG", kRequestsFromHost, 8},
    {"BUF_H2T", kRequestsFromHost, 64},
    {"BUF_T2H", kRequestsFromFirmware, 64},
    {"SHAREDMALLOC", kRequestsFromFirmware, 8},
    {"IO_T2H", kRequestsFromFirmware, 8},
};

// Returns the offset of the given channel's ring in the table. For the channel kChannelCount, this is the size of all
// rows and rings.
constexpr u64 ring_offset(u32 channel) {
  u64 offset = sizeof(ChannelRow) * kChannelCount;
  for (u32 i = 0; i < channel; ++i) offset += kChannelTable[i].entries * sizeof(ChannelEntry);
  return offset;
}
constexpr u64 kTableSize = ring_offset(kChannelCount) + kRingAlignment;
static_assert(kTableSize == 61248);
}  // namespace

u64 ChannelTableSizeGet(u32* rows) {
  *rows = kChannelCount;
  return kTableSize;
}

ChannelRow* ChannelTableCreate(u64 memory) {
  auto* const rows = reinterpret_cast<ChannelRow*>(round_up(memory, kRingAlignment));
  for (u32 i = 0; i < kChannelCount; ++i) {
    const auto& channel = kChannelTable[i];
    std::strncpy(rows[i].name, channel.name, sizeof rows[i].name);
    rows[i].direction = channel.direction;
    rows[i].identifier = i;
    rows[i].entry_count = channel.entries;
    rows[i].entries = reinterpret_cast<u64>(rows) + ring_offset(i);
  }
  return rows;
}

ChannelParameters channel_parameters(ChannelRow* table, u32 channel) {
  const auto& row = kChannelTable[channel];
  auto* const entries = reinterpret_cast<ChannelEntry*>(reinterpret_cast<u64>(table) + ring_offset(channel));
  return {row.name, row.direction, channel, {entries, row.entries}};
}
