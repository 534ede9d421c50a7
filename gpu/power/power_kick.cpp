#include "gpu/hardware/gpu.h"
#include "gpu/memory/translation.h"
#include "gpu/power/power.h"
#include "gpu/reports/event_ring.h"
#include "gpu/startup/init_data.h"
#include "gpu/threads/interrupt.h"

u32 kpqPowerState = kGpuOff;

// A GPU without a power controller is on whenever its coprocessor is, in the only state that it has.
void kpqPowerKick() {
  if (kpqPowerState & kGpuOn) return;
  kpqSettingsReload();
  kpqPowerState = kGpuOn;
  kpqShared.power->state = kpqStateArea->performance_state = 1;
  report(GpuEvent::kPerformanceState, 1);
  kpqLoadTranslationContexts();
  kpqEnableGpuInterrupts();
}
