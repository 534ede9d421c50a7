// Gives back what retired entries have used: their places in the rings, and at last the channel.
#include "gpu/startup/init_data.h"
#include "gpu/work/work.h"

namespace {
void release(Channel& channel) {
  const u32 number = channel.number();
  kpqChannelSets.level[channel.level].remove(number);
  kpqChannelSets.data_master[channel.data_master].remove(number);
  channel.context->channel = GpuChannelContext::kUnbound;
  channel = {};
}

void complete(Channel& channel) {
  GpuChannelContext& context = *channel.context;
  u32 count = 0, last_command = 0;
  for (; channel.completed != channel.retired; ++count) {
    last_command = channel.entries[channel.completed].command_index;
    channel.completed = next_entry(channel.completed);
  }
  GpuSchedulerBlock& counts = kpqSharedTable->scheduler;
  counts.in_flight[channel.data_master] -= count;
  counts.counts[channel.data_master].in_flight[channel.level] -= static_cast<u16>(count);
  context.accepted -= count;
  context.ring->read = (last_command + 1) % context.ring->size;
  __atomic_thread_fence(__ATOMIC_SEQ_CST);
}
}  // namespace

void kpqChannelComplete(u32 level, u32 data_master) {
  const ChannelMask waiting = kpqChannelSets.to_complete & kpqChannelSets.of(level, data_master);
  for (const u32 number : waiting) {
    {
      const InterruptThreadOff guard;
      kpqChannelSets.to_complete.remove(number);
    }
    Channel& channel = kpqChannels[number];
    complete(channel);
    if (channel.context->scanned != channel.context->write)  // there was no room for more
      kpqCommandRingSubmit(channel.context, number, data_master);
    if (channel.is_idle()) release(channel);
  }
}
