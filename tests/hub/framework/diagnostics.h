#pragma once
#include "common/types.h"

// Commands of the played service.
constexpr u32 kTrace = 32;   // TracedEvent
constexpr u32 kSelect = 33;  // TraceSelection
constexpr u32 kHaveFault = 34;
constexpr u32 kWaitTwice = 35;  // for hardware, then for nothing: answers how often the core slept in each

struct TracedEvent {
  u32 level, code;
  u64 time;
};
struct TraceSelection {
  u32 event_class, subclasses;
};
constexpr u32 kFaultContext = 0x5EED;
