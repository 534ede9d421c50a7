#include "gpu/work/state.h"

#include <algorithm>

#include "gpu/memory/init_data.h"
#include "gpu/requests/host_work.h"
#include "gpu/threads/events.h"
#include "gpu/threads/power_state.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/data_master.h"

bool kpqRingsPending() { return !HostRings().is_empty(); }

bool has_work() {
  const ChannelSets& sets = kpqChannelSets;
  return !(sets.to_accept | sets.to_dispatch | sets.to_resume | sets.in_flight).is_empty();
}

bool needs_memory(const GpuVertexInstance& instance) {
  return instance.sub_state != GpuVertexInstance::kNormal &&
         instance.sub_state != GpuVertexInstance::kDiscarded;
}

bool vertex_work_needs_memory() { return std::ranges::any_of(kpqShared.vertex->instances, needs_memory); }

bool is_vertex_work_waiting() {
  return vertex_work_needs_memory() &&
         std::ranges::none_of(kpqShared.vertex->instances, [](const GpuVertexInstance& instance) {
           return instance.state == GpuVertexInstance::kRunning && !needs_memory(instance);
         });
}

bool has_stalled_queue() {
  const auto is_stalled = [](const GpuQueueProgress& progress) {
    return progress.state != GpuQueueProgress::kProgressing;
  };
  const GpuQueueProgress(&pixel)[4] = kpqShared.pixel->progress;
  return is_stalled(kpqShared.vertex->progress[0]) || is_stalled(pixel[0]) || is_stalled(pixel[1]) ||
         is_stalled(kpqShared.compute->progress[0]);
}

bool kpqMayStartWork() {
  if (kpqPowerState & kGpuPowerChanging && !vertex_work_needs_memory()) return false;
  kpqRecoveryRecheck();
  return kpqRecoveryState == GpuRecoveryRecord::kNone && !has_stalled_queue();
}

bool kpqInstanceGroupActive(u32 data_master, u32 group) {
  if (data_master >= kDataMasterCount || group >= DataMaster::kMaxInstanceGroups) return false;
  const DataMaster& master = *kpqDataMasters[data_master];
  for (u32 i = 0; i < kGpuInstanceCounts[data_master]; ++i)
    if (master.group(group) >> i & 1 && master.is_running(i)) return true;
  return false;
}

u32 kpqHighestQueueState(u32 data_master) {
  u32 highest = GpuQueueProgress::kProgressing;
  for (const GpuQueueProgress& progress : kpqDataMasters[data_master]->progress())
    highest = std::max(highest, +progress.state);
  return highest;
}

void reset_progress_states() {
  for (DataMaster* const master : kpqDataMasters)
    for (GpuQueueProgress& queue : master->progress()) queue = {};
}

void clear_data_master_states() {
  for (GpuVertexInstance& instance : kpqShared.vertex->instances) instance = {};
  kpqShared.vertex->partial_render = GpuPartialRenderAnswer::kNoRequest;
  for (GpuPixelInstance& instance : kpqShared.pixel->instances) instance = {};
  kpqShared.compute->instance = {};
  reset_progress_states();
}

bool reset_progress_of_idle_masters() {
  bool has_cleared = false;
  for (DataMaster* const master : kpqDataMasters) {
    u32 running = 0;
    for (u32 i = 0; i < kGpuInstanceCounts[master->number]; ++i) running += master->is_running(i);
    const bool only_waits = master->number == kVertex && is_vertex_work_waiting();
    if (running && !only_waits) continue;
    for (GpuQueueProgress& progress : master->progress()) {
      has_cleared |= progress.state != GpuQueueProgress::kProgressing;
      progress.state = GpuQueueProgress::kProgressing;
    }
  }
  return has_cleared;
}

void kpqRecoveryRecheck() {
  if (kpqRecoveryState == GpuRecoveryRecord::kHangSuspected && reset_progress_of_idle_masters())
    kpqPostEvent(kpqRecovery, kRecoveryRequested);
}
