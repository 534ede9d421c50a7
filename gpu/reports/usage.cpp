#include "gpu/reports/usage.h"

#include <algorithm>
#include <iterator>

#include "gpu/reports/host_ring.h"
#include "gpu/reports/statistics.h"

namespace {
// Index of the timer for the whole GPU. The GPU is idle while all data masters are idle.
constexpr u32 kWholeGpuIndex = kDataMasterCount;

GpuUsageTimer timers[kWholeGpuIndex + 1];

void begin(GpuUsageTimer& timer, u64 time) {
  if (timer.is_idle) return;
  timer.is_idle = 1;
  timer.idle_since = time;
}

void end(GpuUsageTimer& timer, u64 time) {
  if (!timer.is_idle) return;
  timer.is_idle = 0;
  timer.idle += time - timer.idle_since;
}

u32 end_usage_window(GpuUsageTimer& timer, u64 time) {
  if (timer.is_idle) {
    timer.idle += time - timer.idle_since;
    timer.idle_since = time;
  }
  const u64 window = time - timer.window;
  timer.busy = window ? static_cast<u32>(100 - timer.idle * 100 / window) : 100;
  timer.window = time;
  timer.idle = 0;
  return timer.busy;
}

void start_usage_windows(u64 time) {
  for (GpuUsageTimer& timer : timers) timer = {.idle_since = time, .window = time, .is_idle = 1};
}
}  // namespace

void kpqUsageTimersInit() {
  GpuUsage& kept = *kpqShared.usage;
  if (kept.is_valid) {
    std::copy_n(kept.timers, std::size(timers), timers);
    return;
  }
  start_usage_windows(now());
  kept.is_valid = 1;
}

void restart_usage_if_clock_was_set_back() {
  if (const u64 time = now(); time < timers[kWholeGpuIndex].idle_since) start_usage_windows(time);
}

void begin_idle_time(u32 data_master) {
  const u64 time = now();
  begin(timers[data_master], time);
  if (std::all_of(timers, timers + kWholeGpuIndex, [](const GpuUsageTimer& timer) { return timer.is_idle; }))
    begin(timers[kWholeGpuIndex], time);
}

void end_idle_time(u32 data_master) {
  const u64 time = now();
  end(timers[data_master], time);
  end(timers[kWholeGpuIndex], time);
}

void kpqUsageReport() {
  const u64 time = now();
  GpuUsageStatistic record{.kind = kStatisticUsage, .time = time};
  for (u32 i = 0; i <= kWholeGpuIndex; ++i) record.busy[i] = end_usage_window(timers[i], time);
  kpqStatsPost(record);
}

void finish_usage_measurement() {
  for (u32 d = 0; d < kDataMasterCount; ++d) begin_idle_time(d);
  std::copy_n(timers, std::size(timers), kpqShared.usage->timers);
}
