// The threads of the firmware, and the events that they handle.
#pragma once
#include "gpu/threads/recovery_state.h"
#include "gpu/threads/worker.h"

extern struct _ksq_thread* kpqThreads[5];  // indexed by GpuLogSource

// The background thread takes work from the host and decides about the GPU's power. Bit d means that data master d may
// have something to do.
enum BackgroundEvent : u32 {
  kCheckAllDataMasters = 7,
  kPauseBackgroundThread = 1 << 24,
  kResumeBackgroundThread = 1 << 25,
  kLowPowerBegin = 1 << 26,
  kLowPowerEnd = 1 << 27,
  kPowerDownRequested = 1 << 28,
  kPowerDownPossible = 1 << 29,
  kCheckProgress = 1 << 30,
  kWakeBackgroundThread = u32{1} << 31,  // only makes the thread run its loop once
};
extern Worker kpqBackground;

// Events of the interrupt thread, which runs work on the GPU.
enum InterruptEvent : u32 {
  kVertexMemoryNeeded = 1 << 0,
  kRunWork = 1 << 3,
  kPauseInterruptThread = 1 << 26,
  kResumeInterruptThread = 1 << 27,
  kGpuIsOn = 1 << 28,
  kGpuIsOff = 1 << 29,
  kGpuPoweringDown = 1 << 30,
  kGpuInterrupted = u32{1} << 31,
};
extern Worker kpqInterrupt;

// Events of the power thread, as bit numbers instead of masks.
enum PowerEvent : u32 {
  kStartPowerThread,
  kPowerUp,
  kIdlePowerDown,
  kRequestedPowerDown,
  kPowerUpNotNeeded,
  kGpuNeeded,
  kControlPeriodTimerExpired,
  kPowerOffTimerExpired,
  kStateChangeTimerExpired,
  kIdleTimerExpired,
  kPausePowerThread,
  kUnusedPowerEvent,
  kWakePowerThread,
  kHostRequestsPower,
  kChangeToRandomPerformanceState,
  kResumePowerThread,
  kPowerDownToSleep,
  kPowerStatistics,
  kPowerTablesChanged = 21,
  kPowerUnused2,
};
extern Worker kpqPower;

// Events of the sampler thread, which reads performance counters.
enum SamplerEvent : u32 {
  kTakeSample = 1,
  kRestartSampler = 2,
  kPauseSamplerThread = 4,
  kResumeSamplerThread = 8
};
extern Worker kpqSampler;

// Events of the recovery thread, which restarts the GPU and holds the other threads meanwhile.
enum RecoveryEvent : u32 { kGpuFault = 1, kRecoveryRequested = 2 };
extern EventWord kpqRecovery;

// Makes the interrupt thread look for work that can begin or continue. Not needed during a recovery, which does the
// same at its end.
inline void kpqRunWork() {
  if (!kpqRecoveryFlag) kpqPostEvent(kpqInterrupt, kRunWork);
}
