#include "gpu/data_masters/data_master.h"
#include "gpu/hardware/gpu.h"
#include "gpu/hardware/work_setup.h"
#include "gpu/memory/translation.h"
#include "gpu/power/performance_state.h"
#include "gpu/power/power.h"
#include "gpu/power/sequence.h"
#include "gpu/startup/settings.h"
#include "gpu/startup/threads.h"
#include "gpu/threads/events.h"
#include "gpu/threads/interrupt.h"
#include "gpu/work/state.h"
#include "kernel/host/crashlog.h"

u32 kpqPowerState = kGpuOff;

void kpqPowerKick() {
  if (kpqPowerState & kGpuOn) return;
  kpqTimeOffset = kpqConfiguration.time_offset;
  kpqSettingsReload();
  kpqDataMasterOpsInit();
  kpqPowerState = (kpqPowerState & kSleepWanted) | kGpuOn;
  kpqPostEvent(kpqPower, 1 << kPowerUp);
  ignore(KSQ_semaphore_wait(&kpqPowerDownDone));
  kpqSchedulerStart();
  kpqTimeSliceReset(false);
  if (!kpqShared.power->state) KSQ_abort("GPU is not powered on after power kick!");
  kpqGpuWorkSetup();
  kpqLoadTranslationContexts();
  kpqEnableGpuInterrupts();
}
