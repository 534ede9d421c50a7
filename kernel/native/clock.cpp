#include "kernel/native/clock.h"

#include "kernel/native/hooks.h"
#include "kernel/time/generic_timebase.h"
#include "kernel/time/timer.h"

u64 native_ticks;
const KSQ_dev_method kTimebaseMethods[7]{};
Timebase KSQ_DEV_TIMEBASE;

namespace {
constexpr TickRate kTickRate(24'000'000);
}

u64 read_counter() { return native_ticks; }
u64 _ksq_timebase_now() { return native_ticks; }
u64 _ksq_timer_ticks_to_us(u64 ticks) { return kTickRate.to_microseconds(ticks); }
u64 _ksq_timer_us_to_ticks(u64 microseconds) { return kTickRate.to_ticks(microseconds); }
u64 KSQ_timebase_get_time(KSQ_dev_handle*) { return kTickRate.to_microseconds(native_ticks); }
void _ksq_delay_ticks(s64 microseconds) {
  if (microseconds <= 0) return;
  const u64 ticks = kTickRate.to_ticks(static_cast<u64>(microseconds) + 1);
  if (native_pass_time)
    native_pass_time(ticks);
  else
    native_ticks += ticks;
}
