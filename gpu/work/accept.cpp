// Whether made entries may run, in the order of their channel.
#include "gpu/data_masters/data_master.h"
#include "gpu/startup/init_data.h"
#include "gpu/threads/events.h"
#include "gpu/work/work.h"

void kpqChannelAccept(u32 data_master, u32 number) {
  Channel& channel = kpqChannels[number];
  GpuSchedulerBlock& counts = kpqSharedTable->scheduler;
  while (channel.accepted != channel.made) {
    GpuEntry& entry = channel.entries[channel.accepted];
    if (!is_stamp_only(entry) && !kpqDataMasters[data_master].accept(*channel.context, entry)) return;
    ++counts.in_flight[data_master];
    ++counts.counts[data_master].in_flight[channel.level];
    ++channel.context->accepted;
    entry.state = kAccepted;
    {
      const InterruptThreadOff guard;
      channel.accepted = next_entry(channel.accepted);
      kpqChannelSets.to_dispatch.add(number);
    }
    kpqPostEvent(&kpqInterruptEvents, kRunWork);
  }
  kpqChannelSets.to_accept.remove(number);
}
