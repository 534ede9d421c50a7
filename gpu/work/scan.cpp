// From a context's command ring to entries of its channel.
#include "gpu/startup/init_data.h"
#include "gpu/work/work.h"
#include "kernel/host/crashlog.h"

Channel kpqChannels[kGpuChannels];
ChannelSets kpqChannelSets;

namespace {
template <typename Command>
const Command& as(const u32* command) {
  return *reinterpret_cast<const Command*>(command);
}

bool makes_sense(const GpuChannelContext& context, const Channel& channel) {
  if (channel.context && channel.context != &context) return false;
  if (!is_shared(context.ring) || !is_shared(context.entries, kGpuChannelEntries)) return false;
  const u32 size = context.ring->size;
  return context.write < size && context.scanned < size && context.level < kGpuLevels &&
         is_shared(context.commands, size);
}

// A channel belongs to the context of its first command until it has nothing left to do.
Channel& bind(u32 number, GpuChannelContext* context, u32 data_master, u32 stamp) {
  Channel& channel = kpqChannels[number];
  if (channel.context) return channel;
  const u32 first = gpu_entry_of(stamp);
  channel = {first,       first,          first, first, first, context, context->entries.get(),
             data_master, context->level, 0};
  context->channel = number;
  kpqChannelSets.level[channel.level].add(number);
  kpqChannelSets.data_master[data_master].add(number);
  return channel;
}

void kpqDagAppend(const u32* command, u32 number, u32 stamp, GpuChannelContext* context, u32 data_master,
                  u32 index) {
  Channel& channel = bind(number, context, data_master, stamp);
  if (gpu_entry_of(stamp) != channel.made)
    KSQ_abort(
        "DAG: Non Sequential Stamp Updates seen entryIdx 0x%x roots.dag 0x%x stampIdx 0x%x stampValue 0x%x "
        "channel %p channelRingCommandIndex 0x%x",
        gpu_entry_of(stamp), channel.made, number, stamp, static_cast<void*>(context), index);
  channel.entries[channel.made] = {.state = kMade,
                                   .channel = channel.number(),
                                   .command = {reinterpret_cast<u64>(command)},
                                   .command_index = index,
                                   .barriers = channel.barriers};
  channel.barriers = 0;
  channel.made = next_entry(channel.made);
  kpqChannelSets.to_accept.add(channel.number());
}

void scan(const u32* command, GpuChannelContext* context, u32 channel, u32 data_master, u32 index) {
  const auto append = [&](const GpuCompletion& completion) {
    if (completion.channel != channel) return;
    kpqDagAppend(command, channel, completion.stamp, context, data_master, index);
  };
  switch (*command) {
    case kVertexWork: return append(as<GpuVertexWork>(command).completion);
    case kPixelWork: return append(as<GpuPixelWork>(command).completion);
    case kPlainPixelWork: return append(as<GpuPlainPixelWork>(command).completion);
    case kComputeWork: return append(as<GpuComputeWork>(command).completion);
    case kStampOnly: return append(as<GpuStampOnly>(command).completion);
    case kBarrier: ++bind(channel, context, data_master, as<GpuBarrier>(command).stamp).barriers;
  }
}
}  // namespace

void kpqCommandRingSubmit(GpuChannelContext* context, u32 channel, u32 data_master) {
  if (!makes_sense(*context, kpqChannels[channel])) return;
  while (context->scanned != context->write && !kpqChannels[channel].is_full()) {
    const GpuPointer<const u32> command{context->commands[context->scanned]};
    if (is_shared(command)) scan(command.get(), context, channel, data_master, context->scanned);
    context->scanned = (context->scanned + 1) % context->ring->size;
  }
  kpqChannelAccept(data_master, channel);
}
