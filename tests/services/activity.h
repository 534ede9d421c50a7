// What tests/services/activity tells the probe, each word while it happens, and what its host can ask of it on endpoint 32.
#pragma once
#include "common/types.h"

enum Activity : u32 {
  kMainThread = 0x0,  // before it is a thread
  kWorker = 0x8,      // before and after it works
  kMasked = 0x10,     // it has masked interrupts, in the beginning and in the end
  kHandler = 0x18,    // of an interrupt, in the beginning and in the end
};
constexpr u32 kWorkTime = 150, kMaskedTime = 40;   // microseconds
constexpr u32 kStackSize = 4096, kStackUse = 800;  // of the worker
constexpr u32 kTraceWords = 1 << 18;
constexpr u64 kAddChannel = 0;  // asked for on endpoint 32; any other request is for so many bytes of the heap
