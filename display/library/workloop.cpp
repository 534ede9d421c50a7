#include "display/library/workloop.h"

#include "kernel/time/timer.h"

bool GXV::Gate::commandSleep(const void* event, u64 deadline) {
  const u64 now = _ksq_timebase_now();
  const u64 rest = deadline > now ? _ksq_timer_ticks_to_us(deadline - now) : 0;
  return _ksq_workloop_sleep_timeout(this, event, rest) == KSQ_ST_OK;
}
