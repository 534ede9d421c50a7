// Decides what the GPU runs next, whenever it has finished work or new work has been accepted. Runs on the interrupt
// thread.
#include "gpu/dispatch/dispatch.h"

#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/data_master.h"
#include "gpu/work/in_flight.h"
#include "gpu/work/stamps.h"
#include "gpu/work/state.h"

namespace {
void begin(DataMaster& master, Entry& entry) {
  if (!entry.is_stamp_command()) {
    run_stream(master, master.allocate_instance(entry));
    return;
  }
  const GpuCompletion completion = entry.completion();
  kpqStampWrite(entry, host_record(completion.stamp_word), completion.stamp);
  kpqPostEvent(kpqBackground, 1 << master.number);  // the background thread completes retired work
}

// Begins the next work of a data master in one of these channels. Prefers channels that are not demoted, and among them
// idle ones. Returns false if none can begin.
bool begin_next_work(const ChannelMask& channels, DataMaster& master) {
  const ChannelMask ready = channels & kpqChannelSets.data_master[master.number];
  if (ready.is_empty() || master.is_parked || master.has_ended_pass) return false;
  const ChannelMask demoted = demoted_channels(), busy = kpqChannelSets.in_flight;
  for (const ChannelMask& group : {ready - demoted, ready & demoted})
    for (const ChannelMask& candidates : {group - busy, group & busy}) {
      Entry* const entry = kpqSchedulerPick(candidates, master.number);
      if (!entry) continue;
      begin(master, *entry);
      return true;
    }
  return false;
}

// Begins one piece of work from these channels. That work may end at once, or more urgent work may arrive meanwhile, so
// callers search again from the most urgent level after each call.
bool kpqCommandRingProcess(const ChannelMask& channels) {
  const ChannelMask ready = channels & (kpqChannelSets.to_dispatch | kpqChannelSets.to_resume);
  if (ready.is_empty()) return false;
  for (const u32 d : kDataMasterOrder)
    if (begin_next_work(ready, *kpqDataMasters[d])) return true;
  return false;
}

// Returns whether no other work may begin because the GPU is reserved for the most urgent work. The GPU is not reserved
// while vertex work waits for memory, since other work may have to run to return that memory.
bool is_gpu_reserved_for_most_urgent_work() {
  const ChannelSets& sets = kpqChannelSets;
  const ChannelMask busy = ((sets.to_dispatch | sets.to_resume) - sets.held_up) | sets.in_flight;
  return !(busy & sets.most_urgent).is_empty() && !vertex_work_needs_memory();
}

bool begin_most_urgent_work() {
  if (kpqHoldFlag) return false;
  if (kpqCommandRingProcess(kpqChannelSets.most_urgent)) return true;
  if (is_gpu_reserved_for_most_urgent_work()) return false;
  for (const ChannelMask& channels : kpqChannelSets.level)
    if (kpqCommandRingProcess(channels)) return true;
  return false;
}
}  // namespace

// Continues the work that is running on the GPU, then begins new work.
void kpqCompletionPass() {
  kpqChannelSets.held_up = {};
#pragma GCC unroll 3
  for (const u32 d : kDataMasterOrder) {
    kpqDataMasters[d]->has_ended_pass = false;
    kpqDataMasters[d]->prepare_dispatch();
  }
#pragma GCC unroll 3
  for (const u32 d : kDataMasterOrder) resume_streams(*kpqDataMasters[d]);
  while (begin_most_urgent_work()) {
  }
}
