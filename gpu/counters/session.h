// Counting by the sources that the host has enabled, from its command to begin until it ends. While the GPU is off or
// recovers it rests.
//
// All of it belongs to whoever has kpqWorkStateLock.
#pragma once
#include "gpu/counters/sources.h"

struct CounterSession {
  u32 sources = 0;        // that count, a bit each
  u32 flags = 0;          // of any of them
  bool is_begun = false;  // and its sources are not yet enabled: the next work does it
};
extern CounterSession kpqCounterSession;

void kpqPerfCtrSessionStart();
void kpqPerfCtrSessionPowerOff();
void end_session();  // its sources have stopped already

template <typename Visit>  // calls visit(number, source)
void for_each_source(Visit visit) {
  for (u32 left = kpqCounterSession.sources; left; left &= left - 1) {
    const u32 number = static_cast<u32>(__builtin_ctz(left));
    if (const GpuCounterSource* const source = counter_source(number)) visit(number, *source);
  }
}

// Calls visit(source, buffer) for all that its sources write to.
template <typename Visit>
void for_each_sampler(Visit visit) {
  for_each_source([=](u32 number, const GpuCounterSource& source) {
    for_each_buffer(source, [=](u32 buffer) { visit(number, buffer); });
  });
}
