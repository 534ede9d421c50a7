#include "gpu/checks/progress.h"
#include "gpu/memory/init_data.h"
#include "gpu/performance/performance_state.h"
#include "gpu/recovery/fault_finder.h"
#include "gpu/threads/events.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/data_master.h"
#include "gpu/work/state.h"

namespace {
struct StuckQueueCounts {
  u32 queues, stalled, hung;
  // Whether any work has begun or ended since a stalled queue was last checked. The queue may have waited for that, so
  // it has to be checked again.
  bool has_stale;
};

void record_unprogressing_queue(GpuRecoveryRecord& info, const DataMaster& master, u32 group) {
  info.has_queue = 1;
  info.has_instance = 1;
  info.has_data_master = 1;
  info.queue = 1;
  info.data_master = master.number;
  info.instance = ~u32{0};
  info.reason = GpuRecoveryRecord::kHangOrFault;
  bool is_oldest = true;
  master.kpqRunningEntries(master.group(group), [&](u32 instance) {
    if (master.number == kVertex && needs_memory(kpqShared.vertex->instances[instance])) return;
    if (is_oldest) info.instance = instance;
    is_oldest = false;
  });
}

StuckQueueCounts count_stuck_queues(GpuRecoveryRecord& info) {
  StuckQueueCounts count{};
  const u64 newest = last_activity_time();
  for (const DataMaster* const master : kpqDataMasters) {
    const std::span<const GpuQueueProgress> queues = master->progress();
    for (u32 group = 0; group < queues.size(); ++group) {
      const GpuQueueProgress& queue = queues[group];
      if (!kpqInstanceGroupActive(master->number, group)) continue;
      ++info.matches;
      if (master->number == kVertex && is_vertex_work_waiting()) continue;
      if (!info.has_queue) record_unprogressing_queue(info, *master, group);
      ++count.queues;
      count.stalled += queue.state == GpuQueueProgress::kStalled;
      count.hung += queue.state == GpuQueueProgress::kHung;
      count.has_stale |= queue.state != GpuQueueProgress::kProgressing && queue.checked < newest;
    }
  }
  return count;
}

void resume_work() {
  if (kpqRecoveryState != GpuRecoveryRecord::kHangSuspected) return;
  set_recovery_state(GpuRecoveryRecord::kNone);
  kpqHoldFlag = 0;
  if (kpqPerformanceState) kpqRunWork();
  if (has_remaining_work()) kpqPostEvent(kpqBackground, kCheckAllDataMasters);
}
}  // namespace

bool is_hang(GpuRecoveryRecord& info) {
  const LockGuard lock(kpqWorkStateLock);
  info.matches = 0;
  info.has_queue = 0;
  info.has_data_master = 0;
  info.has_instance = 0;
  reset_progress_of_idle_masters();  // queues whose work has ended since their last check may still count as stalled
  if (!has_stalled_queue()) {
    resume_work();
    return false;
  }
  const StuckQueueCounts count = count_stuck_queues(info);
  const bool is_hung = count.hung && count.stalled + count.hung == count.queues && !count.has_stale;
  set_recovery_state(is_hung ? GpuRecoveryRecord::kInProgress : GpuRecoveryRecord::kHangSuspected);
  kpqHoldFlag = 1;
  if (is_hung) kpqRecoveryFlag = 1;
  return is_hung;
}
