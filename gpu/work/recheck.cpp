#include <algorithm>

#include "gpu/memory/init_data.h"
#include "gpu/threads/events.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/data_master.h"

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
