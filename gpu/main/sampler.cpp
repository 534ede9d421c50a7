// The sampler thread. It reads performance counters while the other threads are idle.
#include "gpu/counters/counters.h"
#include "gpu/counters/firmware_sampler.h"
#include "gpu/main/threads.h"
#include "gpu/threads/events.h"
#include "gpu/threads/recovery_state.h"

namespace {
void kpqSamplerHold(u32 event, u32& remaining) {
  if (event == kResumeSamplerThread) {
    kpqSampler.release(remaining);
    return;
  }
  kpqSamplerRunning = false;
  stop_counters_for_recovery();
  kpqSampler.hold(remaining, kpqRecoveryDropsWork);
}

constexpr EventHandler kSamplerHandlers[] = {
    {kResumeSamplerThread, kpqSamplerHold, kResumeSamplerThread},
    {kPauseSamplerThread, kpqSamplerHold, kPauseSamplerThread},
    {kRestartSampler, kpqSamplerKick},
    {kTakeSample, kpqSamplerService},
};
}  // namespace

void kpqSamplerThread(void*) {
  for (;;) kpqSampler.serve(kpqSampler.wait(), kSamplerHandlers);
}
