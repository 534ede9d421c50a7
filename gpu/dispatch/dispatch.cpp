// What the GPU does next. Everything on the interrupt thread leads here: work that the GPU has finished, or that has been
// accepted.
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
  if (!entry.is_stamp_only()) return run_stream(master, master.take_instance(entry));
  const GpuCompletion completion = entry.completion();
  kpqStampWrite(entry, host_record(completion.stamp_word), completion.stamp);
  kpqPostEvent(kpqBackground, 1 << master.number);  // it completes what is retired
}

// The first of these channels whose turn it is.
bool begin_next(const ChannelMask& channels, DataMaster& master) {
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

// Lets one piece of work of these channels begin. What begins may end at once and make way for something more urgent, so
// everybody looks from the top after that.
bool kpqCommandRingProcess(const ChannelMask& channels) {
  const ChannelMask ready = channels & (kpqChannelSets.to_dispatch | kpqChannelSets.to_resume);
  if (ready.is_empty()) return false;
  for (const u32 d : kDataMasterOrder)
    if (begin_next(ready, *kpqDataMasters[d])) return true;
  return false;
}

// The most urgent work has the GPU for itself, unless it needs memory that others have.
bool is_reserved() {
  const ChannelSets& sets = kpqChannelSets;
  const ChannelMask busy = ((sets.to_dispatch | sets.to_resume) - sets.held_up) | sets.in_flight;
  return !(busy & sets.most_urgent).is_empty() && !vertex_needs_memory();
}

bool begin_most_urgent() {
  if (kpqHoldFlag) return false;
  if (kpqCommandRingProcess(kpqChannelSets.most_urgent)) return true;
  if (is_reserved()) return false;
  for (const ChannelMask& channels : kpqChannelSets.level)
    if (kpqCommandRingProcess(channels)) return true;
  return false;
}
}  // namespace

// What runs on the GPU goes on, then new work begins.
void kpqCompletionPass() {
  kpqChannelSets.held_up = {};
#pragma GCC unroll 3
  for (const u32 d : kDataMasterOrder) {
    kpqDataMasters[d]->has_ended_pass = false;
    kpqDataMasters[d]->prepare_pass();
  }
#pragma GCC unroll 3
  for (const u32 d : kDataMasterOrder) resume_streams(*kpqDataMasters[d]);
  while (begin_most_urgent()) {
  }
}
