#include "gpu/memory/init_data.h"
#include "gpu/memory/settings.h"
#include "gpu/reports/host_ring.h"
#include "gpu/requests/control.h"
#include "gpu/scheduling/preemption.h"
#include "gpu/threads/events.h"
#include "gpu/work/data_master.h"
#include "kernel/time/timer.h"

namespace {
bool is_latency_measured(u32 data_master) { return kpqSharedTable->measured_latencies >> data_master & 1; }
}  // namespace

void record_stopping_time(u32 data_master, const Entry& entry) {
  if (!entry.has_stop_time) return;
  entry.stop_time() = now() - entry.stop_time();
  if (!is_latency_measured(data_master)) return;
  constexpr u64 kLimits[] = {500, 1000, 2000, 4000, 10000};  // in microseconds
  const u64 latency = _ksq_timer_ticks_to_us(entry.stop_time());
  u32 bucket = 0;
  while (bucket < std::size(kLimits) && latency >= kLimits[bucket]) ++bucket;
  ++kpqSharedTable->latencies[data_master].counts[bucket];
}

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
    entry.has_stop_time = data_master != kCompute || is_latency_measured(data_master);
    if (entry.has_stop_time) entry.stop_time() = now();
  }
}

void kpqDataMasterStopAll(u32 data_master, const GpuChannelContext* context, u32 reason) {
  kpqDataMasterStopLocked(data_master, context, kAllGpuInstancesMask, reason);
}

void kpqDataMasterStopLocked(u32 data_master, const GpuChannelContext* context, u32 instances, u32 reason) {
  if (kpqSettings.never_stopped >> data_master & 1) return;
  if (data_master < kDataMasterCount) {
    const LockGuard lock(kpqWorkStateLock);  // has no effect if the caller already holds the lock
    kpqDataMasterStop(data_master, instances, context, reason);
  }
  kpqRunWork();
}

void measure_stop_latency(const GpuDeviceControlCommand& command) {
  const auto& request = command.as<GpuMeasureStopLatencyCommand>();
  GpuSharedTable& shared = *kpqSharedTable;
  if (request.index >= std::size(shared.latencies)) return;
  const u8 bit = static_cast<u8>(1 << request.index);
  switch (request.operation) {
    case GpuMeasureStopLatencyCommand::kClear: shared.latencies[request.index] = {}; break;
    case GpuMeasureStopLatencyCommand::kStartMeasurement: shared.measured_latencies |= bit; break;
    case GpuMeasureStopLatencyCommand::kStopMeasurement:
      shared.measured_latencies &= static_cast<u8>(~bit);
      break;
    default: break;  // kPublish needs no action, since the host can always read the values
  }
}
