#include "gpu/data_masters/data_master.h"
#include "gpu/hardware/gpu.h"
#include "gpu/recovery/recovery.h"
#include "gpu/reports/event_ring.h"
#include "gpu/startup/init_data.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"

// Whatever a stream waits for from an instance that has lost its work counts as having happened.
void kpqInterruptPostRecovery() {
  if (kpqShared.power->state) write(kpqGpu, InterruptClear{kpqIrqPending});
  kpqIrqPending = 0;
  bool has_lost = false;
  for (DataMaster* const master : kpqDataMasters)
    for (u32 i = 0; i < kGpuInstances[master->number]; ++i) {
      if (!master->is_running(i)) continue;
      report(GpuEvent::kInstanceReset, master->number, i);
      if (master->waiting >> i & 1) kpqIrqPending |= master->instances[i].awaited << i;
      master->lose(i);
      has_lost = true;
    }
  if (has_lost) kpqRunWork();
}
