#include <algorithm>

#include "gpu/data_masters/data_master.h"
#include "gpu/recovery/recovery.h"
#include "gpu/startup/init_data.h"
#include "gpu/threads/events.h"

bool clear_idle_suspects() {
  bool has_cleared = false;
  for (DataMaster* const master : kpqDataMasters) {
    u32 running = 0;
    for (u32 i = 0; i < kGpuInstances[master->number]; ++i) running += master->is_running(i);
    if (running) continue;
    for (GpuProgress& progress : master->progress()) {
      has_cleared |= progress.state != GpuProgress::kProgressing;
      progress.state = GpuProgress::kProgressing;
    }
  }
  return has_cleared;
}

void kpqRecoveryRecheck() {
  if (kpqRecoveryState == GpuRecovery::kSuspected && clear_idle_suspects())
    kpqPostEvent(kpqRecovery, kRecoveryWanted);
}
