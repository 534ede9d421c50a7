// Threads get their work as bits of a word. Whoever has some for them sets a bit and wakes them; the thread's table
// says what is to be done.
//
//   constexpr EventHandler kHandlers[] = {{31, take_interrupt}, {3, run_work}};
//   void kpqInterruptThread(void*) { serve_events(kpqInterruptEvents, kHandlers); }
#pragma once
#include <span>

#include "common/types.h"

struct EventWord {
  u32 bits = 0;
};
extern EventWord kpqBackgroundEvents, kpqInterruptEvents;

void kpqPostEvent(EventWord* word, u32 bits);  // from anywhere

struct EventHandler {
  u32 bit;
  void (*handle)(u32 bit);
};

u32 wait_for_events(EventWord& word);  // takes them all
void dispatch_events(u32 bits, std::span<const EventHandler> table);
[[noreturn]] void serve_events(EventWord& word, std::span<const EventHandler> table);

// Background: a bit for each data master that may have new work, and one that only wakes.
constexpr u32 kKickAll = 7, kWake = u32{1} << 31;
// Interrupt thread
constexpr u32 kRunWorkBit = 3, kRunWork = 1 << kRunWorkBit;
constexpr u32 kGpuInterruptBit = 31, kGpuInterrupt = u32{1} << kGpuInterruptBit;
