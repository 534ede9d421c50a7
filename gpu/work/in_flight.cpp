#include "gpu/work/in_flight.h"

#include "gpu/memory/init_data.h"
#include "kernel/crash.h"

void change_in_flight_count(Channel& channel, s32 change) {
  GpuSchedulerBlock& counts = kpqSharedTable->scheduler;
  const u32 d = channel.data_master, before = counts.counts[d].in_flight[channel.level];
  const u32 done = change < 0 ? static_cast<u32>(-change) : 0;
  if (done > before)
    KSQ_abort("Underflow of perpriority_inflight_commands[%d] = 0x%x num_commands 0x%x", channel.level,
              before, done);
  counts.counts[d].in_flight[channel.level] = static_cast<u16>(before + static_cast<u32>(change));
  counts.in_flight[d] += static_cast<u32>(change);
  if (channel.scheduling_class) counts.in_flight_by_class[d] += static_cast<u32>(change);
  channel.context->accepted += static_cast<u32>(change);
}

u64 levels_with_work_in_flight(u32 data_master) {
  u64 counts;
  __builtin_memcpy(&counts, &kpqSharedTable->scheduler.counts[data_master], sizeof counts);
  return counts;
}

ChannelMask demoted_channels() {
  const GpuSchedulerBlock& block = kpqSharedTable->scheduler;
  return {block.demoted[0], block.demoted[1]};
}

void set_demoted_channels(const ChannelMask& channels) {
  GpuSchedulerBlock& block = kpqSharedTable->scheduler;
  block.demoted[0] = channels.word(0);
  block.demoted[1] = channels.word(1);
}
