// A counter session lasts from the host's start command to its stop command. During this time, all sources that the
// host has enabled are counting, except while the GPU is off or recovers.
//
// Callers must hold kpqWorkStateLock.
#pragma once
#include "gpu/counters/sources.h"

struct CounterSession {
  u32 sources = 0;  // a bit for each source that counts
  u32 flags = 0;    // the flags of all these sources combined
  // Whether the start command was received, but the sources are not enabled yet. The next work enables them.
  bool is_begun = false;
};
extern CounterSession kpqCounterSession;

void kpqPerfCtrSessionStart();
void kpqPerfCtrSessionPowerOff();
void end_session();  // must be called after the session's sources have stopped

template <typename Visit>  // calls visit(number, source) for each source of the session
void for_each_counter_source(Visit visit) {
  for (u32 left = kpqCounterSession.sources; left; left &= left - 1) {
    const u32 number = static_cast<u32>(__builtin_ctz(left));
    if (const GpuCounterSource* const source = counter_source(number)) visit(number, *source);
  }
}

// Calls visit(source, buffer) for all buffers of the session's sources.
template <typename Visit>
void for_each_counter_buffer(Visit visit) {
  for_each_counter_source([=](u32 number, const GpuCounterSource& source) {
    for_each_buffer(source, [=](u32 buffer) { visit(number, buffer); });
  });
}
