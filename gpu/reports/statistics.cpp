#include "gpu/reports/statistics.h"

#include "gpu/reports/host_ring.h"
#include "gpu/reports/log.h"

namespace {
RingDoorbellLimiter statistics_doorbell;
bool has_warned;

bool is_full(const GpuRing& ring) {
  return __atomic_load_n(&ring.read, __ATOMIC_ACQUIRE) == (ring.write + 1) % kGpuStatisticsRingEntryCount;
}

bool wait_for_space(const GpuRing& ring) {
  constexpr u32 kChecks = 8;
  notify_host();
  if (!has_warned)
    kpqLog(
        "WARNING: Waiting for space to add statistics! Consider resizing buffer or adjust interrupt "
        "heuristics");
  has_warned = true;
  for (u32 i = 0; i < kChecks; ++i)
    if (!is_full(ring)) return true;
  return false;
}

// Rings the host's doorbell only if few entries are free. Otherwise the host polls the ring.
void notify_if_urgent(const GpuRing& ring) {
  constexpr u32 kRoom = 64;
  const u32 read = ring.read;
  statistics_doorbell.notify_if_needed((read - ring.write) % kGpuStatisticsRingEntryCount < kRoom, read);
}
}  // namespace

bool post_statistic(const GpuStatisticRecord& record) {
  const RingWriteLock turn;
  const HostRing<GpuStatisticRecord>& ring = kpqShared.statistics;
  GpuRing& control = *ring.control;
  if (is_full(control) && !wait_for_space(control)) return false;
  ring.records[control.write % kGpuStatisticsRingEntryCount] = record;
  publish(control, (control.write + 1) % kGpuStatisticsRingEntryCount);
  notify_if_urgent(control);
  return true;
}
