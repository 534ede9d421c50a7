#pragma once
#include "common/types.h"

// Commands of the test service.
constexpr u32 kTrace = 32;   // payload: TracedEvent
constexpr u32 kSelect = 33;  // payload: TraceSelection
constexpr u32 kHaveFault = 34;
// Waits twice. The first wait keeps the core awake, as when a driver waits for its hardware; the second one lets the
// core sleep. Returns how often the core slept during each wait.
constexpr u32 kWaitTwice = 35;

struct TracedEvent {
  u32 level, code;
  u64 time;
};
struct TraceSelection {
  u32 event_class, subclasses;
};
constexpr u32 kFaultContext = 0x5EED;
