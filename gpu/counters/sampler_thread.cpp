// The work of the sampler thread. It stops sampling as soon as the thread receives another event.
#include "gpu/counters/firmware_sampler.h"
#include "gpu/counters/register_sampler.h"
#include "gpu/counters/registers.h"
#include "gpu/counters/sample_ring.h"
#include "gpu/counters/session.h"
#include "gpu/memory/init_data.h"
#include "gpu/threads/events.h"
#include "gpu/work/channel.h"

volatile bool kpqSamplerRunning;

namespace {
_ksq_semaphore has_stopped;

bool should_continue_sampling() {
  return kpqSamplerRunning && !__atomic_load_n(&kpqSampler.bits, __ATOMIC_RELAXED);
}

void sample_unit_counters_periodically() {
  const auto run = [](bool is_on) {
    const LockGuard lock(kpqWorkStateLock);
    set_gpu_unit_sampler_enabled(is_on);
  };
  run(true);
  for (u32 sequence = 0; should_continue_sampling(); ++sequence) sample_gpu_unit_counters(sequence);
  run(false);
}

void sample_registers_periodically() {
  while (should_continue_sampling()) kpqRegisterSampleTake(0, kPeriodicSampleMode, 0, 0, 0, nullptr);
}

void sample_source_periodically() {
  while (should_continue_sampling()) {
    const GpuCounterSource* const source = counter_source(0);
    if (!source || !source->is_enabled) return;
    kpqPerfCtrSample(source->first_buffer, 0, kPeriodicSampleMode, 0, 0, 0, nullptr);
  }
}
}  // namespace

void kpqSamplerService(u32, u32&) {
  const GpuSharedTable& shared = *kpqSharedTable;
  if (kpqStateArea->sampling) {
    sample_source_periodically();
  } else if (shared.sample_ring) {
    if (shared.sample_mode == GpuSetSampleModeCommand::kGpuUnitCountersOnly)
      sample_unit_counters_periodically();
    else
      sample_registers_periodically();
  }
  // Takes the next sample after the thread has handled its other events.
  if (kpqSamplerRunning) kpqPostEvent(kpqSampler, kTakeSample);
}

void stop_sampler() {
  kpqSamplerRunning = false;
  kpqPostEvent(kpqSampler, kRestartSampler);
  ignore(KSQ_semaphore_wait(&has_stopped));
}

void kpqSamplerKick(u32, u32& remaining) {
  remaining &= ~u32{kTakeSample};
  __atomic_fetch_and(&kpqSampler.bits, ~u32{kTakeSample}, __ATOMIC_ACQ_REL);
  ignore(KSQ_semaphore_signal(&has_stopped));
}
