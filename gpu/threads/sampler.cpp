// The thread that reads performance counters while nothing else is to be done.
#include "gpu/startup/init_data.h"
#include "gpu/startup/threads.h"
#include "gpu/threads/events.h"

Worker kpqSampler(kHoldSampler, kReleaseSampler);

namespace {
void kpqSamplerHold(u32 event, u32& remaining) {
  if (event == kReleaseSampler) return kpqSampler.release(remaining);
  kpqSampler.hold(remaining, kpqShared.recovery->drops_work);
}

constexpr EventHandler kHandlers[] = {
    {kReleaseSampler, kpqSamplerHold, kReleaseSampler},
    {kHoldSampler, kpqSamplerHold, kHoldSampler},
};
}  // namespace

void kpqSamplerThread(void*) {
  for (;;) kpqSampler.serve(kpqSampler.wait(), kHandlers);
}
