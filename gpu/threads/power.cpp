// The thread that powers the GPU up and down.
#include "gpu/startup/init_data.h"
#include "gpu/startup/threads.h"
#include "gpu/threads/events.h"

Worker kpqPower(1 << kHoldPower, 1 << kReleasePower, 1 << kPowerFigures);

namespace {
void kpqPowerHold(u32 event, u32& remaining) {
  if (event == kReleasePower) return kpqPower.release(remaining);
  kpqPower.hold(remaining, kpqShared.recovery->drops_work);
}

constexpr EventHandler kHandlers[] = {
    {1 << kReleasePower, kpqPowerHold, kReleasePower},
    {1 << kHoldPower, kpqPowerHold, kHoldPower},
};
}  // namespace

void kpqPowerThread(void*) {
  for (;;) kpqPower.serve(kpqPower.wait(), kHandlers);
}
