// From the host's work rings to the channels, and the passes that follow while there is something to do.
#include "gpu/control/control.h"
#include "gpu/reports/event_ring.h"
#include "gpu/threads/events.h"
#include "gpu/work/idle.h"
#include "gpu/work/work.h"

namespace {
// A call takes no more than this, so that what it has taken begins soon.
constexpr u32 kMostTaken[kDataMasters] = {20, 20, 4};

bool take(const GpuWorkEntry& entry, u32 data_master) {
  const u32 channel = entry.channel & 0xFF;
  GpuChannelContext* const context = host_record(entry.context);
  if (entry.data_master != data_master || channel >= kGpuChannels || !context) return false;
  report(GpuEvent::kWorkTaken, data_master, entry.context.address, entry.write, context->time_slice.address);
  const LockGuard lock(kpqWorkStateLock);
  if (entry.context_changed) {
    refresh(context);
    if (const GpuTimeSlice* const time_slice = host_record(context->time_slice)) refresh(time_slice);
  }
  if (GpuTimeSlice* const time_slice = host_record(context->time_slice))
    time_slice->countdown = GpuTimeSlice::kCountdown;
  if (!context->accepted) context->busy = 1;
  context->write = entry.write;
  context->submitted = 1;
  return kpqCommandRingSubmit(context, channel, data_master);
}

// Where the host's rings end. Work behind that may lie in memory that is not mapped yet.
struct RingEnds {
  u32 of[kGpuWorkRings];
  RingEnds() {
    for (u32 i = 0; i < kGpuWorkRings; ++i)
      of[i] = __atomic_load_n(&kpqShared.work[i].control->write, __ATOMIC_ACQUIRE) % kGpuWorkRingEntries;
  }
};

// Whether some had to be left.
bool take_ring(u32 level, u32 data_master, u32 end, u32& taken) {
  const HostRing<GpuWorkEntry>& ring = kpqShared.work[gpu_work_ring(level, data_master)];
  volatile GpuRing& control = *ring.control;
  if (control.read == end) return false;
  refresh_ring(ring.records, kGpuWorkRingEntries, control.maintained % kGpuWorkRingEntries, end);
  control.maintained = end;
  for (; control.read != end; ++taken) {
    if (taken == kMostTaken[data_master]) return true;
    const u32 read = control.read % kGpuWorkRingEntries;
    const GpuWorkEntry entry = ring.records[read];
    if (take(entry, data_master)) kpqRunWork();
    control.read = (read + 1) % kGpuWorkRingEntries;
  }
  return false;
}

void set_submitting(bool on) {
  kpqStateArea->is_submitting = on;
  __atomic_thread_fence(__ATOMIC_SEQ_CST);
}

// Whether there is something new to run.
bool accept_and_complete(u32 level) {
  const LockGuard lock(kpqWorkStateLock);
  bool has_accepted = false;
  for (const u32 d : kDataMasterOrder) {
    const ChannelMask waiting = kpqChannelSets.to_accept & kpqChannelSets.of(level, d);
    for (const u32 channel : waiting) has_accepted |= kpqChannelAccept(channel);
  }
  for (const u32 d : kDataMasterOrder) has_accepted |= kpqChannelComplete(level, d);
  return has_accepted;
}

// Some wait for words that only the host writes: it rings when it has.
bool look_at_the_hosts_words() {
  const LockGuard lock(kpqWorkStateLock);
  if (kpqChannelSets.waiting_for[kGpuNoChannel].is_empty()) return false;
  kpqWakeWaiting(kGpuNoChannel);
  return true;
}
}  // namespace

void kpqSubmitWork(u32) {
  set_submitting(true);
  const RingEnds ends;
  kpqServiceMapRequests();
  serve_device_control(ends.of[kGpuDeviceControlRing]);
  bool has_news = look_at_the_hosts_words(), left_some = false;
  u32 taken[kDataMasters] = {};
  for (u32 level = 0; level < kGpuLevels; ++level)
    for (u32 d = 0; d < kDataMasters; ++d)
      left_some |= take_ring(level, d, ends.of[gpu_work_ring(level, d)], taken[d]);
  for (u32 level = 0; level < kGpuLevels; ++level) has_news |= accept_and_complete(level);
  kpqIdleAccounting(0, 0);
  if (has_news) kpqRunWork();
  if (left_some) kpqPostEvent(kpqBackground, kKickAll);
  set_submitting(false);
}
