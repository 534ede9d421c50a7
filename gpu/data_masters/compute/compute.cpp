#include "gpu/data_masters/compute/compute.h"

#include "gpu/data_masters/compute/registers.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/scheduling/compute_request.h"
#include "gpu/scheduling/preemption.h"

bool ComputeMaster::accept(Channel& channel, Entry&) {
  kpqPreemptLower(true, channel, kCompute);
  request_compute_time(channel);
  return true;
}

bool ComputeMaster::complete(Channel& channel, Entry&) {
  if (awaits_answer(channel)) return false;
  ++kpqShared.compute->completed;
  return true;
}

bool ComputeMaster::is_running(u32) const {
  return kpqShared.compute->instance.state == GpuComputeInstance::kRunning;
}

bool ComputeMaster::stop(u32, u32 reason) {
  GpuComputeInstance& instance = kpqShared.compute->instance;
  if (instance.stop_reason) return false;
  report(GpuEvent::kComputeWorkStopping, 0, reason, 0, instance.context);
  write(kpqGpu, ComputeStopRequest{1});
  instance.stop_reason = reason;
  return true;
}

bool kpqComputeSliceStop() {
  const LockGuard lock(kpqWorkStateLock);
  GpuComputeInstance& instance = kpqShared.compute->instance;
  if (!kpqCompute.is_running(0)) return false;
  if (instance.stop_requested == 1) return true;
  kpqCompute.stop(0, kTimeSliceEnded);
  modify<ComputeTimeSlice>(kpqGpu, [](ComputeTimeSlice& slice) { slice.is_over = 1; });
  instance.stop_requested = 1;
  report(GpuEvent::kComputeTimeSliceExpired, 0, 0, 0, instance.context);
  return true;
}

void ComputeMaster::mark_work_lost(u32) {
  GpuComputeInstance& instance = kpqShared.compute->instance;
  instance.state = GpuComputeInstance::kDiscarded;
  instance.stop_reason = 0;
  instance.stop_requested = 0;
}

std::span<GpuQueueProgress> ComputeMaster::progress() const { return {kpqShared.compute->progress, 1}; }
