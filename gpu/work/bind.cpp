// A channel belongs to the context of its first command until it has nothing left to do.
#include "gpu/data_masters/data_master.h"
#include "gpu/work/work.h"

_ksq_lock kpqWorkStateLock;
Channel kpqChannels[kGpuChannels];
ChannelSets kpqChannelSets;

CommandRing command_ring_of(const GpuChannelContext& context) {
  GpuCommandRing* const control = host_record(context.ring);
  const u32 size = control ? control->size : 0;
  const GpuPointer<GpuPointer<u32>> commands{context.commands.address};
  const GpuPointer<u32>* const first = host_record(commands, size);
  return first ? CommandRing{control, first, size} : CommandRing{};
}

Channel* kpqSchedulerBind(GpuChannelContext* context, u32 data_master, u32 first, u32 number,
                          const CommandRing& ring) {
  Channel& channel = kpqChannels[number];
  if (channel.context) return channel.context == context ? &channel : nullptr;
  GpuTimeSlice* const time_slice = host_record(context->time_slice);
  const u32 level = context->level, scheduling_class = context->scheduling_class;
  if (!time_slice || level >= kGpuLevels || scheduling_class >= kGpuClasses || data_master >= kDataMasters)
    return nullptr;
  Entry* const entries = channel.entries ? channel.entries : new Entry[kGpuChannelEntries];
  channel = {.completed = first,
             .retired = first,
             .dispatched = first,
             .accepted = first,
             .made = first,
             .context = context,
             .time_slice = time_slice,
             .ring = ring,
             .entries = entries,
             .data_master = data_master,
             .level = level,
             .scheduling_class = scheduling_class,
             .instances = kpqDataMasters[data_master]->enabled};
  context->channel = number;
  kpqChannelSets.level[level].add(number);
  kpqChannelSets.data_master[data_master].add(number);
  if (channel.is_most_urgent()) kpqChannelSets.most_urgent.add(number);
  return &channel;
}

void kpqSchedulerUnbind(Channel& channel) {
  const u32 number = channel.number();
  kpqChannelSets.level[channel.level].remove(number);
  kpqChannelSets.data_master[channel.data_master].remove(number);
  kpqChannelSets.most_urgent.remove(number);
  set_demoted(demoted_channels().without(number));
  channel.context->channel = GpuChannelContext::kUnbound;
  channel = {.entries = channel.entries};
}
