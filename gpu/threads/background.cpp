// The host's doorbells, and the thread that takes its work.
#include "gpu/memory/host_memory.h"
#include "gpu/power/power.h"
#include "gpu/reports/event_ring.h"
#include "gpu/startup/threads.h"
#include "gpu/threads/doorbell.h"
#include "gpu/threads/events.h"
#include "gpu/work/work.h"
#include "kernel/host/crashlog.h"

bool kpqHostMessageHandler(void*, u64 message) {
  const GpuDoorbell doorbell{message};
  switch (doorbell.type) {
    case GpuDoorbell::kWork:
      if (doorbell.data_master < kDataMasters) kpqPostEvent(kpqBackgroundEvents, 1 << doorbell.data_master);
      return true;
    case GpuDoorbell::kMemory: kpqPostEvent(kpqBackgroundEvents, kWakeBackground); return true;
    default: KSQ_abort("Unknown msg type!");
  }
}

namespace {
void kpqKickHandler(u32 data_master, u32&) {
  report(GpuEvent::kBackgroundBegins, data_master);
  kpqPowerKick();
  kpqSubmitWork(data_master);
  report(GpuEvent::kBackgroundEnds, data_master);
}

constexpr EventHandler kHandlers[] = {
    {1 << kPixel, kpqKickHandler, kPixel},
    {1 << kVertex, kpqKickHandler, kVertex},
    {1 << kCompute, kpqKickHandler, kCompute},
};
}  // namespace

void kpqBackgroundLoop() {
  for (;;) {
    const u32 events = wait_for_events(kpqBackgroundEvents);
    kpqServiceMapRequests();
    dispatch_events(events, kHandlers);
  }
}
