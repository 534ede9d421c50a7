// Binds channels to contexts. A channel belongs to the context of its first command until all its work is completed.
#include "gpu/dispatch/dispatch.h"
#include "gpu/memory/init_data.h"
#include "gpu/scheduling/time_slices.h"
#include "gpu/threads/events.h"
#include "gpu/work/data_master.h"
#include "gpu/work/in_flight.h"

bool kpqChannelIsAwaited = false;

namespace {
// Shows the host which channels have compute work.
void publish_compute_channels() {
  for (u32 i = 0; i < 2; ++i)
    kpqSharedTable->scheduler.compute_channels[i] = kpqChannelSets.data_master[kCompute].word(i);
}
}  // namespace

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
  const u32 level = context->level, scheduling_class = context->scheduling_class;
  GpuTimeSlice* const time_slice = host_record(context->time_slice);
  if (!time_slice || level >= kGpuPriorityLevelCount || scheduling_class >= kGpuSchedulingClassCount ||
      data_master >= kDataMasterCount)
    return nullptr;
  Entry* const entries = channel.entries ? channel.entries : new Entry[kGpuChannelEntryCount];
  channel = {.completed = first,
             .retired = first,
             .dispatched = first,
             .accepted = first,
             .made = first,
             .context = context,
             .ring = ring,
             .entries = entries,
             .data_master = data_master,
             .level = level,
             .scheduling_class = scheduling_class,
             .instances = kpqDataMasters[data_master]->enabled};
  channel.time_slice = join_time_slice(channel, *time_slice);
  if (level && levels_with_work_in_flight(data_master) & ~context->outranked)
    set_demoted_channels(demoted_channels().with(number));
  context->channel = number;
  kpqChannelSets.level[level].add(number);
  kpqChannelSets.data_master[data_master].add(number);
  if (data_master == kCompute) publish_compute_channels();
  if (channel.is_most_urgent()) kpqChannelSets.most_urgent.add(number);
  return &channel;
}

void kpqSchedulerUnbind(Channel& channel) {
  const u32 number = channel.number();
  kpqChannelSets.level[channel.level].remove(number);
  kpqChannelSets.data_master[channel.data_master].remove(number);
  if (channel.data_master == kCompute) publish_compute_channels();
  kpqChannelSets.most_urgent.remove(number);
  set_demoted_channels(demoted_channels().without(number));
  leave_time_slice(channel);
  channel.context->channel = GpuChannelContext::kUnbound;
  channel = {.entries = channel.entries};
  if (!kpqChannelIsAwaited) return;
  kpqChannelIsAwaited = false;
  kpqPostEvent(kpqBackground, kCheckAllDataMasters);
}

void kpqDataMasterOpsInit() {
  if (!kpqStateArea->reset_work) return;
  const LockGuard lock(kpqWorkStateLock);
  for (Channel& channel : kpqChannels) {
    // Unlike in kpqSchedulerUnbind(), the context is not updated, because the host may have freed it.
    leave_time_slice(channel);
    channel = {.entries = channel.entries};
  }
  kpqChannelSets = {};
  GpuSchedulerBlock& counts = kpqSharedTable->scheduler;
  for (u32 d = 0; d < kDataMasterCount; ++d) {
    counts.counts[d] = {};
    counts.in_flight[d] = 0;
    counts.in_flight_by_class[d] = 0;
  }
  for (u32 i = 0; i < 2; ++i) counts.compute_channels[i] = 0;
  kpqStateArea->reset_work = 0;
}
