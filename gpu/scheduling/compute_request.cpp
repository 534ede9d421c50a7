#include "gpu/scheduling/compute_request.h"

#include <algorithm>

#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/scheduling/parking.h"
#include "gpu/scheduling/preemption.h"
#include "gpu/threads/events.h"
#include "gpu/work/in_flight.h"
#include "gpu/work/state.h"

namespace {
// Returns a mask for the counts in levels_with_work_in_flight() of all levels that are more urgent than `level`.
constexpr u64 more_urgent_levels_mask(u32 level) { return (u64{1} << 16 * level) - 1; }

// Compute work is only parked if regular checks are enabled, because nothing else continues it while the GPU stays on.
bool are_progress_checks_enabled() {
  return kpqConfiguration.progress_check_period && kpqConfiguration.scheduling_period;
}

ChannelMask channels_of_priority_levels(u32 first, u32 end) {
  ChannelMask channels;
  for (u32 level = first; level < end; ++level) channels = channels | kpqChannelSets.level[level];
  return channels;
}

// Ignores work that waits until another channel has emptied its parameter buffer: that may depend on compute work.
bool has_waiting_work(u32 data_master, u32 end_of_levels) {
  const ChannelSets& sets = kpqChannelSets;
  const ChannelMask waiting = (sets.to_dispatch | sets.to_resume) - (sets.held_up - sets.in_flight);
  return !(waiting & sets.data_master[data_master] & channels_of_priority_levels(0, end_of_levels))
              .is_empty();
}
bool is_graphics_work_waiting(u32 end_of_levels) {
  return has_waiting_work(kVertex, end_of_levels) || has_waiting_work(kPixel, end_of_levels);
}

void preempt_compute(u32 level) {
  const ChannelMask outranked = channels_of_priority_levels(std::max(level, 1u), kGpuPriorityLevelCount);
  kpqSharedTable->scheduler.compute_requested = 1;
  set_parked(kCompute, true);
  set_demoted_channels(demoted_channels() | (kpqChannelSets.data_master[kCompute] & outranked));
  report(GpuEvent::kComputeWorkPreempted, kCompute, level, 1);
  kpqDataMasterStopAll(kCompute, nullptr, kComputeWorkPreempted);
}
}  // namespace

void kpqComputePreempt(u32 data_master, u64 outranked, u32 level) {
  if (kpqSharedTable->scheduler.compute_requested) return;
  if (!is_all_work_outranked(levels_with_work_in_flight(kCompute), outranked)) return;
  if (are_progress_checks_enabled() && has_waiting_work(data_master, level + 1) && kpqMayStartWork())
    preempt_compute(level);
}

void request_compute_time(const Channel& channel) {
  const u64 drawing = levels_with_work_in_flight(kVertex) | levels_with_work_in_flight(kPixel);
  if (kpqSharedTable->scheduler.compute_requested || !(drawing & more_urgent_levels_mask(channel.level)))
    return;
  if (are_progress_checks_enabled() && is_graphics_work_waiting(channel.level) && kpqMayStartWork())
    preempt_compute(channel.level);
}

void serve_compute_request() {
  const LockGuard lock(kpqWorkStateLock);
  if (!kpqSharedTable->scheduler.compute_requested || !kpqMayStartWork()) return;
  const u64 urgent = more_urgent_levels_mask(kLowestPriorityLevel),
            computing = levels_with_work_in_flight(kCompute);
  const u64 drawing = levels_with_work_in_flight(kVertex) | levels_with_work_in_flight(kPixel);
  const bool can_wait = computing && !(computing & urgent) && !vertex_work_needs_memory();
  if (can_wait && drawing & urgent && is_graphics_work_waiting(kLowestPriorityLevel)) return;
  report(GpuEvent::kComputeWorkPreempted, kCompute);
  kpqSharedTable->scheduler.compute_requested = 0;
  set_demoted_channels(demoted_channels() - kpqChannelSets.data_master[kCompute]);
  set_parked(kCompute, false);
  kpqRunWork();
}
