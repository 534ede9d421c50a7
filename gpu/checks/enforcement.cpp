#include "gpu/checks/enforcement.h"

#include "gpu/data_masters/compute/compute.h"
#include "gpu/memory/init_data.h"
#include "gpu/memory/settings.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/messages.h"
#include "gpu/scheduling/gpu_time.h"
#include "gpu/scheduling/preemption.h"
#include "gpu/threads/events.h"
#include "gpu/work/in_flight.h"
#include "kernel/crash.h"

namespace {
void enforce_time_slice(DataMaster& master) {
  const u32 d = master.number;
  master.kpqRunningEntries(kAllGpuInstancesMask, [&](u32 instance) {
    const Channel& channel = kpqChannels[master.instances[instance].entry->channel];
    if (!update_running_time_slice(d, instance, *channel.context)) return;
    const ContextSwitchReason answer = KPQASchedulerContextSwitchRequired(d, channel.level);
    if (answer == kNothingWaiting) return;
    const GpuTimeSlice* const slice = host_record(channel.context->time_slice);
    if (slice)
      report(GpuEvent::kTimeBudgetExceeded, instance | channel.level << 8 | d << 16, slice->used,
             slice->budget);
    kpqDataMasterStopAll(d, channel.context, answer);
  });
}

// Returns the running compute work if it was already stopping at the previous call, otherwise null. The first call after
// a request to stop returns null, since the request may have come just before it.
const Entry* compute_work_still_stopping(bool is_stopping, u64& last) {
  const Entry* const entry = is_stopping ? kpqCompute.instances[0].entry : nullptr;
  constexpr u64 kNone = ~u64{0};
  const u64 work = entry ? u64{entry->completion().stamp} << 8 | entry->channel : kNone;  // stamp and channel
  const bool is_same = work == last;
  last = work;
  return is_same ? entry : nullptr;
}

void end_slow_compute_work(const Entry& entry) {
  if (!kpqComputeSliceStop()) return;
  GpuChannelContext& context = *kpqChannels[entry.channel].context;
  const GpuCompletion completion = entry.completion();
  ++context.unacknowledged;
  kpqPostMessage(GpuAcknowledgementRequest{
      .took_too_long = 1, .data_master = kCompute, .channel = completion.channel, .stamp = completion.stamp});
  report(GpuEvent::kComputeWorkTookTooLong, reinterpret_cast<u64>(&context), completion.stamp,
         completion.channel);
}
}  // namespace

ContextSwitchReason KPQASchedulerContextSwitchRequired(u32 data_master, u32 level) {
  if (data_master >= kDataMasterCount) KSQ_abort("Invalid DM %d in %s\n", data_master, __func__);
  u64 in_flight = levels_with_work_in_flight(data_master);
  if (data_master == kPixel) in_flight &= ~priority_level_mask(0);
  const u32 running = in_flight ? most_urgent_priority_level(in_flight) : 0;
  if (running < level) return kMoreUrgentWorkRunning;
  const ChannelMask ready = (kpqChannelSets.to_dispatch | kpqChannelSets.to_resume) - demoted_channels();
  return (ready & kpqChannelSets.of(level, data_master)).is_empty() ? kNothingWaiting : kOthersWaiting;
}

void enforce_time_slices() {
  const LockGuard lock(kpqWorkStateLock);
  for (DataMaster* const master : kpqDataMasters) enforce_time_slice(*master);
}

void limit_compute_time() {
  static u64 last;
  const LockGuard lock(kpqWorkStateLock);
  GpuComputeInstance& instance = kpqShared.compute->instance;
  const bool is_stopping =
      instance.stop_reason && instance.state == GpuComputeInstance::kRunning && !instance.stop_requested;
  const Entry* const entry = compute_work_still_stopping(is_stopping, last);
  if (!entry || kpqChannels[entry->channel].level != kGpuPriorityLevelCount - 1) {
    instance.slice_passes = 0;
    return;
  }
  const u32 limit = kpqStateArea->compute_passes;
  if (kpqSettings.forced_stops || !limit || ++instance.slice_passes < limit) return;
  instance.slice_passes = 0;
  end_slow_compute_work(*entry);
}

void watch_compute_preemption() {
  constexpr u32 kMaxPasses = 9;
  static u64 last;
  const LockGuard lock(kpqWorkStateLock);
  GpuComputeInstance& instance = kpqShared.compute->instance;
  const bool is_late = compute_work_still_stopping(instance.stop_requested == 1, last);
  instance.stopping_passes = is_late ? instance.stopping_passes + 1 : 0;
  if (instance.stopping_passes > kMaxPasses) kpqPostEvent(kpqRecovery, kRecoveryRequested);
}

void stop_work_periodically() {
  constexpr u32 kUrgentPixelWork = 1 << 4;
  const u32 forced = kpqSettings.forced_stops;
  for (u32 d = 0; d < kDataMasterCount; ++d)
    if (forced >> d & 1) kpqDataMasterStopAll(d, nullptr, kForced);
  if (!(forced & kUrgentPixelWork)) return;
  const LockGuard lock(kpqWorkStateLock);
  for (const u32 channel : kpqChannelSets.in_flight& kpqChannelSets.of(0, kPixel))
    kpqDataMasterStopAll(kPixel, kpqChannels[channel].context, kForced);
}
