#include "gpu/work/stamps.h"

#include "kernel/memory/order.h"

void kpqWakeWaiting(u32 awaited) {
  ChannelMask& waiting = kpqChannelSets.waiting_for[awaited];
  if (waiting.is_empty()) return;
  kpqChannelSets.to_dispatch = kpqChannelSets.to_dispatch | waiting;
  waiting = {};
}

void kpqStampWrite(Entry& entry, u32* word, u32 stamp) {
  entry.state = Entry::kFinished;
  entry.stamp_word = word;
  entry.stamp = stamp;
  Channel& channel = kpqChannels[entry.channel];
  bool has_retired = false;
  for (; channel.retired != channel.dispatched; channel.retired = next_entry(channel.retired)) {
    Entry& next = channel.entries[channel.retired];
    if (next.state != Entry::kFinished) break;
    next.state = Entry::kRetired;
    memory_barrier();
    if (next.stamp_word) *next.stamp_word = next.stamp;  // not atomic, since the word may be unaligned
    has_retired = true;
  }
  if (!has_retired) return;
  const u32 number = channel.number();
  if (channel.retired == channel.dispatched) kpqChannelSets.in_flight.remove(number);
  kpqChannelSets.to_complete.add(number);
  kpqWakeWaiting(number);
}
