#include "gpu/work/idle.h"

#include "gpu/performance/control.h"
#include "gpu/reports/host_ring.h"
#include "gpu/reports/usage.h"
#include "gpu/threads/events.h"
#include "gpu/work/data_master.h"
#include "gpu/work/in_flight.h"

namespace {
bool is_any_work_in_flight() {
  const GpuSchedulerBlock& counts = kpqSharedTable->scheduler;
  return counts.in_flight[kVertex] | counts.in_flight[kPixel] | counts.in_flight[kCompute];
}

bool has_performance_relevant_work(u32 starts, u32 level) {
  if (starts == 1 && level != kLowestPriorityLevel) return true;
  if (!is_any_work_in_flight()) return false;
  constexpr u64 kLowest = priority_level_mask(kLowestPriorityLevel);
  u64 levels = starts == 1 ? priority_level_mask(level) : 0;
  u32 of_lower_classes = 0;
  for (u32 d = 0; d < kDataMasterCount; ++d) {
    levels |= levels_with_work_in_flight(d);
    of_lower_classes |= kpqSharedTable->scheduler.in_flight_by_class[d];
  }
  const bool is_all_of_lowest_level = is_all_work_outranked(levels, kLowest);
  return !is_all_of_lowest_level || of_lower_classes;
}
}  // namespace

void kpqIdleAccounting(u32 starts, u32 level) {
  GpuPowerRecord& record = *kpqShared.power;
  const bool is_idle = !has_performance_relevant_work(starts, level);
  if (is_idle == (record.is_off != 0)) return;
  if (is_idle)
    record_idle_time(record, now());
  else
    record_powered_time(record, now());
}

void kpqUsageTimersResume() {
  if (!is_any_work_in_flight()) return;
  for (u32 d = 0; d < kDataMasterCount; ++d)
    if (kpqSharedTable->scheduler.in_flight[d]) end_idle_time(d);
  kpqRunWork();
}

void begin_idle_time_if_no_work(u32 data_master) {
  if (kpqSharedTable->scheduler.in_flight[data_master]) return;
  for (GpuQueueProgress& progress : kpqDataMasters[data_master]->progress()) progress.passes = 0;
  begin_idle_time(data_master);
}
