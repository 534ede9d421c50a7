// Stamps reach the host in the order of their channel, whatever ends first.
#include "gpu/startup/init_data.h"
#include "gpu/threads/events.h"
#include "gpu/work/work.h"

void kpqWakeWaiting(u32 awaited) {
  ChannelMask& waiting = kpqChannelSets.waiting_for[awaited];
  if (waiting.is_empty()) return;
  kpqChannelSets.to_dispatch = kpqChannelSets.to_dispatch | waiting;
  waiting = {};
  kpqPostEvent(&kpqInterruptEvents, kRunWork);
}

void kpqStampWrite(GpuEntry* entry, GpuPointer<u32> word, u32 stamp) {
  entry->state = kFinished;
  entry->stream = word.address;  // which nobody reads any more
  entry->stamp = stamp;
  Channel& channel = kpqChannels[entry->channel % kGpuChannels];
  while (channel.retired != channel.dispatched) {
    GpuEntry& next = channel.entries[channel.retired];
    if (next.state != kFinished) return;
    next.state = kRetired;
    if (const GpuPointer<volatile u32> place{next.stream}; is_shared(place)) *place.get() = next.stamp;
    channel.retired = next_entry(channel.retired);
    kpqChannelSets.to_complete.add(channel.number());
    kpqWakeWaiting(channel.number());
  }
}
