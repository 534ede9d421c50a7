#include "neural/framework/channel_table.h"

#include <cstring>
#include <iterator>

namespace {
constexpr u64 kAlignment = 64;

constexpr struct {
  const char* name;
  ChannelDirection direction;
  u32 entries;
} kTable[] = {
    {"TERMINAL", kFirmwareTells, 768}, {"IO", kHostAsks, 8},           {"DEBUG", kHostAsks, 8},
    {"BUF_H2T", kHostAsks, 64},        {"BUF_T2H", kFirmwareAsks, 64}, {"SHAREDMALLOC", kFirmwareAsks, 8},
    {"IO_T2H", kFirmwareAsks, 8},
};

constexpr u32 kChannels = std::size(kTable);

constexpr u64 table_size() {
  u64 size = sizeof(ChannelRow) * kChannels;
  for (const auto& channel : kTable) size += channel.entries * sizeof(ChannelEntry);
  return size + kAlignment;
}
static_assert(table_size() == 61248);
}  // namespace

u64 ChannelTableSizeGet(u32* rows) {
  *rows = kChannels;
  return table_size();
}

ChannelRow* ChannelTableCreate(u64 memory) {
  const u64 start = (memory + kAlignment - 1) / kAlignment * kAlignment;
  auto* const rows = reinterpret_cast<ChannelRow*>(start);
  u64 entries = start + sizeof(ChannelRow) * kChannels;
  for (u32 i = 0; i < kChannels; ++i) {
    const auto& channel = kTable[i];
    std::strncpy(rows[i].name, channel.name, sizeof rows[i].name);
    rows[i].direction = channel.direction;
    rows[i].identifier = i;
    rows[i].entry_count = channel.entries;
    rows[i].entries = entries;
    entries += channel.entries * sizeof(ChannelEntry);
  }
  return rows;
}
