// From the host's work rings to the channels, and the passes that follow while there is something to do.
#include "gpu/memory/host_memory.h"
#include "gpu/reports/event_ring.h"
#include "gpu/threads/events.h"
#include "gpu/work/work.h"

namespace {
// A call takes no more than this, so that what it has taken begins soon.
constexpr u32 kMostTaken[kDataMasters] = {20, 20, 4};

void take(const GpuWorkEntry& entry, u32 data_master) {
  const u32 channel = entry.channel & 0xFF;
  if (entry.data_master != data_master || channel >= kGpuChannels || !is_shared(entry.context)) return;
  GpuChannelContext* const context = entry.context.get();
  report(GpuEvent::kWorkTaken, data_master, entry.context.address, entry.write, context->time_slice.address);
  context->write = entry.write;
  context->submitted = 1;
  if (is_shared(context->ring)) context->ring->write = entry.write;
  kpqCommandRingSubmit(context, channel, data_master);
}

// Whether some had to be left.
bool take_ring(u32 level, u32 data_master, u32& taken) {
  const GpuWorkRing& ring = kpqSharedTable->work_rings[gpu_work_ring(level, data_master)];
  if (!ring.control) return false;
  volatile GpuRing& control = *ring.control.get();
  for (const u32 end = control.write % kGpuWorkRingEntries; control.read != end; ++taken) {
    if (taken == kMostTaken[data_master]) return true;
    const u32 read = control.read % kGpuWorkRingEntries;
    take(ring.entries[read], data_master);
    control.read = (read + 1) % kGpuWorkRingEntries;
  }
  return false;
}

void set_submitting(bool on) {
  kpqStateArea->is_submitting = on;
  __atomic_thread_fence(__ATOMIC_SEQ_CST);
}

void accept_and_complete() {
  for (u32 level = 0; level < kGpuLevels; ++level) {
    for (const u32 d : kDataMasterOrder) {
      const ChannelMask waiting = kpqChannelSets.to_accept & kpqChannelSets.of(level, d);
      for (const u32 channel : waiting) kpqChannelAccept(d, channel);
    }
    for (const u32 d : kDataMasterOrder) kpqChannelComplete(level, d);
  }
}
}  // namespace

void kpqSubmitWork(u32) {
  set_submitting(true);
  kpqServiceMapRequests();  // work may lie in memory that is new
  {
    const InterruptThreadOff guard;
    kpqWakeWaiting(kGpuNoChannel);
  }
  u32 taken[kDataMasters] = {};
  bool left_some = false;
  for (u32 level = 0; level < kGpuLevels; ++level)
    for (u32 d = 0; d < kDataMasters; ++d) left_some |= take_ring(level, d, taken[d]);
  accept_and_complete();
  if (left_some) kpqPostEvent(&kpqBackgroundEvents, kKickAll);
  set_submitting(false);
}
