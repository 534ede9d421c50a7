#include "gpu/threads/events.h"

_ksq_thread* kpqThreads[5];

Worker kpqBackground(kHoldBackground, kReleaseBackground, 0, kLowPowerBegin | kLowPowerEnd);
Worker kpqInterrupt(kHoldInterrupt, kReleaseInterrupt);

// The power thread handles these events even while a recovery holds the thread, since other threads wait until they are
// handled. Only kPowerValues is in the list for another reason: it just reports values, which is always possible.
constexpr u32 kEventsHandledWhileHeld =
    1 << kPowerUp | 1 << kIdlePowerDown | 1 << kLowPowerDown | 1 << kPowerValues;
Worker kpqPower(1 << kHoldPower, 1 << kReleasePower, kEventsHandledWhileHeld);

// The sampler thread handles kRestartSampler even while a recovery holds it, since stop_sampler() waits until this
// event is handled.
Worker kpqSampler(kHoldSampler, kReleaseSampler, kRestartSampler);
EventWord kpqRecovery;
