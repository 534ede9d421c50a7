// Threads get their work as bits of a word. Whoever has some for them sets a bit and wakes them; the thread's table
// says what is to be done, in the order in which it is done:
//
//   constexpr EventHandler kHandlers[] = {{kGpuInterrupt, kpqGpuInterruptEvent}, {kRunWork, kpqCompletionEvent, 3}};
#pragma once
#include <span>

#include "gpu/recovery/recovery.h"

struct EventWord {
  u32 bits = 0;
};
extern EventWord kpqBackgroundEvents, kpqInterruptEvents, kpqPowerEvents, kpqSamplerEvents, kpqRecoveryEvents;

void kpqPostEvent(EventWord& word, u32 bits);  // from anywhere

struct EventHandler {
  u32 bits;                                      // any of them
  void (*handle)(u32 argument, u32& remaining);  // it may take some of the bits that are still to be handled
  u32 argument = 0;
};

u32 wait_for_events(EventWord& word);  // takes them all
void dispatch_events(u32 bits, std::span<const EventHandler> table);

// The background thread takes work and decides about power. Bit d: data master d may have something to do.
enum BackgroundEvent : u32 {
  kKickAll = 7,
  kHoldBackground = 1 << 24,
  kReleaseBackground = 1 << 25,
  kLowPowerBegins = 1 << 26,
  kLowPowerEnds = 1 << 27,
  kPowerDownWanted = 1 << 28,
  kPowerDownPossible = 1 << 29,
  kCheckProgress = 1 << 30,
  kWakeBackground = u32{1} << 31,  // only to look around
};

// The interrupt thread runs work on the GPU.
enum InterruptEvent : u32 {
  kServeVertexMemory = 1 << 0,
  kRunWork = 1 << 3,
  kHoldInterrupt = 1 << 26,
  kReleaseInterrupt = 1 << 27,
  kGpuIsOn = 1 << 28,
  kGpuIsOff = 1 << 29,
  kGpuGoesOff = 1 << 30,
  kGpuInterrupted = u32{1} << 31,
};

// The power thread has many events, and numbers them.
enum PowerEvent : u32 {
  kPowerStart,
  kPowerUp,
  kIdlePowerDown,
  kWantedPowerDown,
  kNothingToPower,
  kGpuNeeded,
  kSampleTimer,
  kSettleTimer,
  kStateTimer,
  kIdleTimer,
  kHoldPower,
  kPowerPing = 12,
  kHostWantsPower,
  kChangeAtRandom,
  kReleasePower,
  kLowPowerDown,
  kPowerFigures,
  kPowerTablesChanged = 21,
};

enum SamplerEvent : u32 { kTakeSample = 1, kRestartSampler = 2, kHoldSampler = 4, kReleaseSampler = 8 };

enum RecoveryEvent : u32 { kGpuFault = 1, kRecoveryWanted = 2 };

// Some instance, channel or entry may now go on. During a recovery that is looked for at its end.
inline void kpqRunWork() {
  if (!kpqRecoveryFlag) kpqPostEvent(kpqInterruptEvents, kRunWork);
}
