// Which accepted entry runs next.
#include "gpu/data_masters/data_master.h"
#include "gpu/startup/init_data.h"
#include "gpu/work/work.h"
#include "kernel/host/crashlog.h"

namespace {
constexpr u32 kNobody = kGpuNoChannel + 1;

// The channel whose stamp is still missing. The barriers stand before the work in its command ring.
u32 awaited_channel(const GpuChannelContext& context, const GpuEntry& entry) {
  u32 index = entry.command_index;
  for (u32 left = entry.barriers; left;) {
    index = (index ? index : context.ring->size) - 1;
    const auto& command = *reinterpret_cast<const GpuBarrier*>(context.commands[index]);
    if (command.kind == kGrowBuffer || command.kind == kRebuildBuffer) continue;
    if (command.kind != kBarrier)
      KSQ_abort("command type is %d channel %p commandIndex %d totalBarriers %d index %d", command.kind,
                static_cast<const void*>(&context), entry.command_index, left, index);
    const bool is_met =
        !is_shared(command.word) || static_cast<s32>(command.value - *command.word.get()) <= 0;
    if (!is_met) return (command.channel & 0xFF) < kGpuChannels ? command.channel & 0xFF : kGpuNoChannel;
    --left;
  }
  return kNobody;
}
}  // namespace

GpuEntry* kpqSchedulerPick(const ChannelMask& candidates, u32 data_master) {
  for (const u32 number : candidates) {
    Channel& channel = kpqChannels[number];
    GpuEntry& entry = channel.entries[channel.dispatched];
    if (!is_stamp_only(entry) && !kpqDataMasters[data_master].free_instances()) continue;
    if (const u32 awaited = awaited_channel(*channel.context, entry); awaited != kNobody) {
      kpqChannelSets.to_dispatch.remove(number);
      kpqChannelSets.waiting_for[awaited].add(number);
      continue;
    }
    entry.state = kDispatched;
    channel.dispatched = next_entry(channel.dispatched);
    if (channel.dispatched == channel.accepted) kpqChannelSets.to_dispatch.remove(number);
    return &entry;
  }
  return nullptr;
}
