#include "gpu/memory/init_data.h"
#include "gpu/memory/settings.h"
#include "gpu/reports/host_ring.h"
#include "gpu/requests/control.h"
#include "gpu/scheduling/preemption.h"
#include "gpu/threads/events.h"
#include "gpu/work/data_master.h"
#include "kernel/time/timer.h"

namespace {
// Measures how long it takes to stop work, if the host has enabled that for the data master.
void count_latency(u32 data_master, const Entry& entry) {
  GpuSharedTable& shared = *kpqSharedTable;
  const bool is_measured = shared.measured_latencies >> data_master & 1;
  if (is_measured) {
    constexpr u64 kLimits[] = {500, 1000, 2000, 4000, 10000};
    const u64 latency = _ksq_timer_ticks_to_us(entry.stop_time());
    u32 bucket = 0;
    while (bucket < std::size(kLimits) && latency >= kLimits[bucket]) ++bucket;
    ++shared.latencies[data_master].counts[bucket];
  }
  if (is_measured || data_master != kCompute) entry.stop_time() = now();
}
}  // namespace

void kpqDataMasterStop(u32 data_master, u32 instances, const GpuChannelContext* context, u32 reason) {
  DataMaster& master = *kpqDataMasters[data_master];
  u32 order[3], count = 0;
  master.kpqRunningEntries(instances & ~master.being_stopped, [&](u32 instance) {
    order[count] = instance;
    ++count;
  });
  for (; count; --count) {  // stop the youngest work first, since the least progress is interrupted
    const u32 instance = order[count - 1];
    Entry& entry = *master.instances[instance].entry;
    Channel& channel = kpqChannels[entry.channel];
    if ((context && channel.context != context) || !master.stop(instance, reason)) continue;
    master.being_stopped |= 1 << instance;
    entry.is_being_stopped = true;
    ++channel.being_stopped;
    count_latency(data_master, entry);
  }
}

void kpqDataMasterStopAll(u32 data_master, const GpuChannelContext* context, u32 reason) {
  kpqDataMasterStopLocked(data_master, context, kAllGpuInstances, reason);
}

void kpqDataMasterStopLocked(u32 data_master, const GpuChannelContext* context, u32 instances, u32 reason) {
  if (kpqSettings.never_stopped >> data_master & 1) return;
  if (data_master < kDataMasters) {
    const LockGuard lock(kpqWorkStateLock);  // has no effect if the caller already holds the lock
    kpqDataMasterStop(data_master, instances, context, reason);
  }
  kpqRunWork();
}

void serve_latencies(const GpuDeviceControlCommand& command) {
  const auto& wanted = command.as<GpuLatencies>();
  GpuSharedTable& shared = *kpqSharedTable;
  if (wanted.index >= std::size(shared.latencies)) return;
  const u8 bit = static_cast<u8>(1 << wanted.index);
  switch (wanted.operation) {
    case GpuLatencies::kClear: shared.latencies[wanted.index] = {}; break;
    case GpuLatencies::kCount: shared.measured_latencies |= bit; break;
    case GpuLatencies::kIgnore: shared.measured_latencies &= static_cast<u8>(~bit); break;
    default: break;  // kPublish needs no action, since the host can always read the values
  }
}
