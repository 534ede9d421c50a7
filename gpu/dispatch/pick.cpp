// Selects the accepted entry that runs next.
#include "gpu/dispatch/dispatch.h"
#include "gpu/work/barriers.h"
#include "gpu/work/data_master.h"

namespace {
bool has_free_instance(const DataMaster& master, const Channel& channel, const Entry& entry) {
  return master.available_instances_mask() & channel.instances & entry.allowed_instances_mask;
}

Entry* oldest_stopped_entry(Channel& channel) {
  for (u32 i = channel.retired; i != channel.dispatched; i = next_entry(i))
    if (channel.entries[i].state == Entry::kStopped) return &channel.entries[i];
  return nullptr;
}

// Returns whether older work of this channel is being stopped; the entry must wait for that. It must not wait for newer
// work: before newer work can stop, it may need the entry's partial render, or memory that the entry returns, so both
// could wait forever.
bool is_older_entry_being_stopped(const Channel& channel, const Entry* entry) {
  for (u32 i = channel.retired; &channel.entries[i] != entry; i = next_entry(i))
    if (channel.entries[i].is_being_stopped) return true;
  return false;
}

// Resumes stopped work of the channel; this takes precedence over new work.
Entry* resume_stopped_work(Channel& channel, DataMaster& master) {
  Entry* const entry = oldest_stopped_entry(channel);
  if (!entry || !has_free_instance(master, channel, *entry)) return nullptr;
  if (channel.being_stopped && is_older_entry_being_stopped(channel, entry)) return nullptr;
  entry->state = Entry::kDispatched;
  if (!oldest_stopped_entry(channel)) kpqChannelSets.to_resume.remove(channel.number());
  return entry;
}

// Returns whether work of the channel has ended before older work, which is still running. New work then waits for the
// older work, so only two consecutive pieces of a channel's work can run at the same time.
bool has_overtaken_older_work(const Channel& channel) {
  for (u32 i = channel.retired; i != channel.dispatched; i = next_entry(i))
    if (channel.entries[i].state == Entry::kFinished) return true;
  return false;
}

Entry* begin(Channel& channel, DataMaster& master) {
  const u32 number = channel.number();
  Entry& entry = channel.entries[channel.dispatched];
  if (entry.state == Entry::kDispatched) {  // the entry's partial render is still running
    kpqChannelSets.to_dispatch.remove(number);
    return nullptr;
  }
  if (const u32 awaited = kpqBarrierCheck(entry); awaited != kNoPendingBarrier) {
    kpqChannelSets.to_dispatch.remove(number);
    kpqChannelSets.waiting_for[awaited].add(number);
    return nullptr;
  }
  if (!entry.is_stamp_command()) {
    if (channel.being_stopped || !has_free_instance(master, channel, entry)) return nullptr;
    if (has_overtaken_older_work(channel)) return nullptr;
    if (!master.may_begin(channel, entry)) {
      kpqChannelSets.held_up.add(number);
      return nullptr;
    }
  }
  entry.state = Entry::kDispatched;
  if (entry.partial_render) {  // `dispatched` stays at the entry, which runs again after its partial render
    kpqChannelSets.to_dispatch.remove(number);
    return &entry;
  }
  channel.dispatched = next_entry(channel.dispatched);
  kpqChannelSets.in_flight.add(number);
  if (channel.dispatched == channel.accepted) kpqChannelSets.to_dispatch.remove(number);
  return &entry;
}
}  // namespace

Entry* kpqSchedulerPick(const ChannelMask& candidates, u32 data_master) {
  DataMaster& master = *kpqDataMasters[data_master];
  for (const u32 number : candidates) {
    Channel& channel = kpqChannels[number];
    Entry* const entry =
        kpqChannelSets.to_resume.has(number) ? resume_stopped_work(channel, master) : begin(channel, master);
    if (entry) return entry;
  }
  return nullptr;
}
