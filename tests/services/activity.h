// The registers of the probe (tests/probe.h) to which the image tests/services/activity writes during each activity,
// and the requests that the host sends to this image on endpoint 32.
#pragma once
#include "common/types.h"

enum Activity : u32 {
  kMainThread = 0x0,  // main() runs, before the start-up context becomes a thread
  kWorker = 0x8,      // the worker starts or ends a piece of work
  kMasked = 0x10,     // interrupts were just masked, or are about to be unmasked
  kHandler = 0x18,    // an interrupt handler starts or ends
};
constexpr u32 kWorkTime = 150, kMaskedTime = 40;   // microseconds
constexpr u32 kStackSize = 4096, kStackUse = 800;  // size of the worker's stack, and the part that it uses
constexpr u32 kTraceWords = 1 << 18;
// Value of a request that adds a report channel; any other value is a number of bytes to allocate from the heap.
constexpr u64 kAddChannel = 0;
