#include "neural/framework/host/host_handshake.h"

#include <algorithm>

#include "neural/framework/memory/host_memory.h"
#include "neural/framework/memory/memory_layout.h"

namespace {
void wait_for_value(const CPlatformGPIOManager& scratch, ScratchRegister scratch_register, u32 value) {
  while (scratch.Read(scratch_register) != value) {
  }
}

// Announces the channel table to the host. Writing the last register completes the announcement.
void announce(CPlatformGPIOManager& scratch, u32 min_extra_heap, u32 flag) {
  u32 channels;
  const u64 table_size = ChannelTableSizeGet(&channels);
  scratch.Write(kScratchChannels, channels);
  scratch.Write(kScratchChannelTableSize, static_cast<u32>(table_size));
  scratch.Write(kScratchChannelRowSize, sizeof(ChannelRow));
  scratch.Write(kScratchHeapSize, min_extra_heap);
  scratch.Write(kScratchHandshakeFlag, flag);
  scratch.Write(kScratchHandshake, kHandshakeValue);
}

HostSettings read_settings(const CPlatformGPIOManager& scratch, std::span<u32> arguments) {
  constexpr u64 kFixed = offsetof(BootRecord, arguments);
  const u64 address = scratch.Read(kScratchChannels);
  const HostMemory fixed(address, kFixed);
  const auto record = fixed.read<BootRecord>();
  const u32 count = std::min(record.argument_count, static_cast<u32>(arguments.size()));
  const HostMemory words(address + kFixed, count * sizeof arguments[0]);
  if (!fixed || (count && !words)) KSQ_abort("not the host's memory: %zx", std::size_t{address});
  bsp_physical_base_set(record.physical_base);
  words.read(0, arguments.data(), count * sizeof arguments[0]);
  return {record.channel_table, record.extra_heap, record.extra_heap_size, record.platform, count};
}

ChannelRow* create_channel_table(u64 memory) {
  u32 channels;
  if (!reserve_host_memory(memory, ChannelTableSizeGet(&channels)))
    KSQ_abort("no memory for the channels: %zx", std::size_t{memory});
  return ChannelTableCreate(memory);
}
}  // namespace

std::unique_ptr<Channels> RealChannelCreateTarget(CObject* parent, int priority, u32 min_extra_heap, u32 flag,
                                                  std::span<u32> arguments, HostSettings* settings) {
  CPlatformGPIOManager& scratch = *CPlatformGPIOManager::instance;
  announce(scratch, min_extra_heap, flag);
  wait_for_value(scratch, kScratchHandshake, ~kHandshakeValue);
  *settings = read_settings(scratch, arguments);
  ChannelRow* const table = create_channel_table(settings->channel_table);
  auto channels = RealChannelCreate(parent, kChannelCount, table, priority);
  scratch.Write(kScratchChannels, static_cast<u32>(reinterpret_cast<u64>(table)));
  scratch.Write(kScratchHandshake, kHandshakeValue);
  return channels;
}

void wait_for_start_command(CPlatformGPIOManager& scratch) {
  wait_for_value(scratch, kScratchStart, kHandshakeValue);
}
void acknowledge_start_command(CPlatformGPIOManager& scratch) { scratch.Write(kScratchStart, 0); }
