// Moves work from the host's rings to the channels, then accepts and completes work until there is nothing left to do.
#include "gpu/dispatch/dispatch.h"
#include "gpu/reports/event_ring.h"
#include "gpu/requests/control.h"
#include "gpu/requests/doorbell.h"
#include "gpu/requests/host_work.h"
#include "gpu/threads/events.h"
#include "gpu/work/idle.h"
#include "gpu/work/stamps.h"
#include "kernel/memory/order.h"

namespace {
// The maximum number of entries taken in one call, so that the first ones can begin soon.
constexpr u32 kMaxEntriesPerCall[kDataMasterCount] = {20, 20, 4};
constexpr u32 kMaxEntriesPerTurn[kDataMasterCount] = {
    2, 3, 1};  // the maximum from one ring before the next ring's turn

// Completes the work of the channel's context, and returns whether the channel is free after that. The host reassigns a
// channel, or moves the context to another one, as soon as it has seen the context's last stamp there.
bool try_release_channel(Channel& channel, bool& has_accepted) {
  has_accepted |= kpqChannelComplete(channel.level, channel.data_master);
  if (channel.context && channel.made == channel.completed) {
    // The context that loses the channel has no work there, but the channel may hold barriers for the context's next
    // work. They are lost with the channel, so `scanned` is set back to the first of them: the firmware then reads them
    // again when the context gets a new channel. If the host has closed the context's queue meanwhile, its memory may
    // no longer exist; `closed` then replaces it.
    static GpuChannelContext closed;
    const u64 address = reinterpret_cast<u64>(channel.context);
    if (is_host_memory(address, sizeof closed) && host_record(channel.context->ring) == channel.ring.control)
      channel.context->scanned = channel.ring.control->read;
    else
      channel.context = &closed;
    kpqSchedulerUnbind(channel);
  }
  kpqChannelIsAwaited |= channel.context != nullptr;
  return !channel.context;
}

// Returns whether a channel can be used by this context.
bool try_acquire_channel(const GpuChannelContext* context, Channel& channel, bool& has_accepted) {
  if (channel.context == context) return true;
  if (channel.context && !try_release_channel(channel, has_accepted)) return false;
  const u32 previous = context->channel;
  return previous >= kGpuChannelCount || kpqChannels[previous].context != context ||
         try_release_channel(kpqChannels[previous], has_accepted);
}

// Takes one entry. Returns false if another context still has its channel, or if its context still has another channel.
// The entry then stays in the ring.
bool process_entry(const GpuWorkEntry& entry, u32 data_master, bool& has_accepted) {
  const u32 channel = entry.channel & 0xFF;
  GpuChannelContext* const context = host_record(entry.context);
  if (entry.data_master != data_master || channel >= kGpuChannelCount || !context) return true;
  const LockGuard lock(kpqWorkStateLock);
  if (!try_acquire_channel(context, kpqChannels[channel], has_accepted)) return false;
  report(GpuEvent::kWorkReceived, data_master, entry.context.address, entry.write,
         context->time_slice.address);
  if (GpuTimeSlice* const time_slice = host_record(context->time_slice))
    time_slice->countdown = GpuTimeSlice::kMaxIdleSchedulerPasses;
  if (!context->accepted) context->busy = 1;
  context->write = entry.write;
  context->submitted = 1;
  has_accepted |= kpqCommandRingSubmit(context, channel, data_master);
  return true;
}

// Takes entries from one ring until its turn is over. Returns whether more can be taken from it.
[[gnu::noinline]] bool process_ring(HostWorkRing ring, u32 data_master, u32& processed) {
  for (u32 left = kMaxEntriesPerTurn[data_master]; left && !ring.is_empty(); --left) {
    ++processed;
    bool has_accepted = false;
    const bool is_taken = process_entry(ring.next(), data_master, has_accepted);
    if (has_accepted) kpqRunWork();
    if (!is_taken) return false;
    ring.pop();
  }
  return !ring.is_empty();
}

// Takes work from all rings of a level in turn. Returns whether work had to be left in the rings, and whether the
// reason was that more urgent work has arrived.
enum class RemainingWork { kNothing, kSome, kInterruptedByMoreUrgentWork };
RemainingWork process_rings_of_level(u32 level, u32 data_masters, const HostRings& rings,
                                     u32 (&processed)[kDataMasterCount]) {
  const u32 kicks = count_kicks_above(level);
  RemainingWork remaining = RemainingWork::kNothing;
  while (data_masters)
    for (u32 d = 0; d < kDataMasterCount; ++d) {
      if (!(data_masters >> d & 1)) continue;
      const bool is_over = processed[d] >= kMaxEntriesPerCall[d];
      if (is_over) remaining = RemainingWork::kSome;
      if (is_over || !process_ring(rings.work(level, d), d, processed[d])) data_masters &= ~(1u << d);
      if (count_kicks_above(level) != kicks) return RemainingWork::kInterruptedByMoreUrgentWork;
    }
  return remaining;
}

void report_ring_indices(u32 level, const HostRings& all) {
  const auto indices = [&](u32 data_master) { return all.work(level, data_master).packed_indices(); };
  report(GpuEvent::kRingsRead, level, indices(kVertex), indices(kPixel), indices(kCompute));
}

// Returns whether work was left in the rings for another call.
bool process_rings(const HostRings& all) {
  u32 taken[kDataMasterCount] = {};
  bool has_remaining = false;
#pragma GCC unroll 4
  for (u32 level = 0; level < kGpuPriorityLevelCount; ++level) {
    if (is_reported(GpuEvent::kRingsRead)) [[unlikely]]
      report_ring_indices(level, all);
    const u32 waiting = all.waiting_data_masters(level);
    if (!waiting) continue;
    const RemainingWork remaining = process_rings_of_level(level, waiting, all, taken);
    if (remaining == RemainingWork::kInterruptedByMoreUrgentWork) return true;
    has_remaining |= remaining == RemainingWork::kSome;
  }
  return has_remaining;
}

void set_submission_active(bool on) {
  kpqStateArea->is_submitting = on;
  memory_barrier();
}

// Accepts new entries and completes those that have ended. Returns whether there is new work to run.
bool process_channels() {
  const ChannelSets& sets = kpqChannelSets;
  if ((sets.to_accept | sets.to_complete).is_empty()) return false;
  const LockGuard lock(kpqWorkStateLock);
  bool has_accepted = false;
  for (u32 level = 0; level < kGpuPriorityLevelCount; ++level) {
    if (((sets.to_accept | sets.to_complete) & sets.level[level]).is_empty()) continue;
    for (const u32 d : kDataMasterOrder) {
      const ChannelMask waiting = sets.to_accept & sets.of(level, d);
      for (const u32 channel : waiting) has_accepted |= kpqChannelAccept(channel);
    }
    for (const u32 d : kDataMasterOrder) has_accepted |= kpqChannelComplete(level, d);
  }
  return has_accepted;
}

// Checks the barriers that end when the host writes a certain value to a word. The host rings a doorbell after it has
// written such a word.
bool check_host_barriers() {
  if (kpqChannelSets.waiting_for[kNoGpuChannel].is_empty()) return false;
  const LockGuard lock(kpqWorkStateLock);
  kpqWakeWaiting(kNoGpuChannel);
  return true;
}

// Returns whether the firmware must check the words that barriers wait for even if no doorbell has arrived. Normally,
// the host rings a doorbell after it has written such a word. If the host has set second_idle[0], it may omit the
// doorbell as long as the work behind the barrier is not accepted. This thread then checks without a pause, except
// during a recovery, which waits for less urgent threads. The recovery wakes this thread at its end, and the checks
// continue.
bool must_check_host_barriers() {
  return !kpqChannelSets.to_accept.is_empty() && kpqStateArea->second_idle[0] && !are_doorbells_deferred();
}
}  // namespace

void kpqSubmitWork(u32) {
  set_submission_active(true);
  const HostRings rings;
  HostWorkRing device_control = rings.device_control();
  report(GpuEvent::kRingsRead, kGpuPriorityLevelCount, device_control.packed_indices());
  kpqServiceMapRequests();
  execute_device_control_commands(device_control);
  bool has_new_work = check_host_barriers();
  const bool has_remaining = process_rings(rings);
  has_new_work |= process_channels();
  kpqIdleAccounting(0, 0);
  if (has_new_work) kpqRunWork();
  if (has_remaining || must_check_host_barriers()) kpqPostEvent(kpqBackground, kCheckAllDataMasters);
  set_submission_active(false);
}
