#include "gpu/threads/events.h"

_ksq_thread* kpqThreads[5];

Worker kpqBackground(kPauseBackgroundThread, kResumeBackgroundThread, 0, kLowPowerBegin | kLowPowerEnd);
Worker kpqInterrupt(kPauseInterruptThread, kResumeInterruptThread);

// The power thread handles these events even while a recovery holds the thread, since other threads wait until they are
// handled. Only kPowerStatistics is in the list for another reason: it just reports values, which is always possible.
constexpr u32 kEventsHandledWhilePausedMask =
    1 << kPowerUp | 1 << kIdlePowerDown | 1 << kPowerDownToSleep | 1 << kPowerStatistics;
Worker kpqPower(1 << kPausePowerThread, 1 << kResumePowerThread, kEventsHandledWhilePausedMask);

// The sampler thread handles kRestartSampler even while a recovery holds it, since stop_sampler() waits until this
// event is handled.
Worker kpqSampler(kPauseSamplerThread, kResumeSamplerThread, kRestartSampler);
EventWord kpqRecovery;
