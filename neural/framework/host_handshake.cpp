#include "neural/framework/host_handshake.h"

#include <algorithm>

#include "neural/framework/channel_table.h"
#include "neural/framework/shared_window.h"

namespace {
void wait_for(const CPlatformGPIOManager& scratch, ScratchRegister where, u32 value) {
  while (scratch.Read(where) != value) {
  }
}

// The last register completes the announcement.
void announce(CPlatformGPIOManager& scratch, u32 least_extra_heap, bool flag) {
  u32 channels;
  const u64 table_size = ChannelTableSizeGet(&channels);
  scratch.Write(kScratchChannels, channels);
  scratch.Write(kScratchTableSize, static_cast<u32>(table_size));
  scratch.Write(kScratchRowSize, sizeof(ChannelRow));
  scratch.Write(kScratchHeapSize, least_extra_heap);
  scratch.Write(kScratchFlag, flag);
  scratch.Write(kScratchStep, kHandshake);
}

struct RecordContent {
  HostSettings settings;
  u64 channel_table;
};
RecordContent read_record(u64 address, std::span<u32> arguments) {
  const u64 size = offsetof(BootRecord, arguments) + arguments.size_bytes();
  const auto& record = *static_cast<const BootRecord*>(wire_shared(address, size));
  RecordContent content{
      {.physical_base = record.physical_base,
       .values = {record.host_values[0], record.host_values[1]},
       .extra_heap = record.extra_heap,
       .extra_heap_size = record.extra_heap_size,
       .platform = record.platform,
       .argument_count = std::min<u32>(record.argument_count, static_cast<u32>(arguments.size()))},
      record.channel_table};
  if (!content.settings.extra_heap_size) content.settings.extra_heap = 0;
  std::copy_n(record.arguments, content.settings.argument_count, arguments.begin());
  unwire_shared(address, size);
  return content;
}
}  // namespace

HostSettings announce_channels(CPlatformGPIOManager& scratch, u32 least_extra_heap, bool flag,
                               std::span<u32> arguments) {
  announce(scratch, least_extra_heap, flag);
  wait_for(scratch, kScratchStep, ~kHandshake);
  const auto [settings, memory] = read_record(scratch.Read(kScratchChannels), arguments);

  u32 channels;
  wire_shared(memory, ChannelTableSizeGet(&channels));
  const ChannelRow* const table = ChannelTableCreate(memory);
  finish_register_accesses();  // the host reads it next
  scratch.Write(kScratchChannels, static_cast<u32>(reinterpret_cast<u64>(table)));
  scratch.Write(kScratchStep, kHandshake);
  return settings;
}

void wait_for_go(const CPlatformGPIOManager& scratch) { wait_for(scratch, kScratchGo, kHandshake); }
void acknowledge_go(CPlatformGPIOManager& scratch) { scratch.Write(kScratchGo, 0); }
