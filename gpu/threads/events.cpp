#include "gpu/threads/events.h"

_ksq_thread* kpqThreads[5];

Worker kpqBackground(kHoldBackgroundThread, kReleaseBackgroundThread, 0, kLowPowerBegin | kLowPowerEnd);
Worker kpqInterrupt(kHoldInterruptThread, kReleaseInterruptThread);

// The power thread handles these events even while a recovery holds the thread, since other threads wait until they are
// handled. Only kPowerStatistics is in the list for another reason: it just reports values, which is always possible.
constexpr u32 kEventsHandledWhileHeldMask =
    1 << kPowerUp | 1 << kIdlePowerDown | 1 << kLowPowerDown | 1 << kPowerStatistics;
Worker kpqPower(1 << kHoldPowerThread, 1 << kReleasePowerThread, kEventsHandledWhileHeldMask);

// The sampler thread handles kRestartSampler even while a recovery holds it, since stop_sampler() waits until this
// event is handled.
Worker kpqSampler(kHoldSamplerThread, kReleaseSamplerThread, kRestartSampler);
EventWord kpqRecovery;
