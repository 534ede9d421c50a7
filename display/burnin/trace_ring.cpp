#include "display/burnin/trace_ring.h"

#include "kernel/time/timer.h"

namespace {
constexpr u32 kEntryCount = 256;
[[gnu::used]] BicTrace ring[kEntryCount];
u32 next;
}  // namespace

void bic_trace(BicTrace::Kind kind, u32 state, u32 a, u32 b, u32 c) {
  const u32 place = __atomic_fetch_add(&next, 1, __ATOMIC_RELAXED) % kEntryCount;
  ring[place] = {_ksq_timebase_now(), kind, state, {a, b, c}};
}
