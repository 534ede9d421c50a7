#include "kernel/time/generic_timebase.h"

#include "kernel/core/interrupts.h"
#include "kernel/devices/method_run.h"
#include "kernel/image/patches.h"
#include "kernel/time/timer.h"

// The number behind a method is its position in the table.
KSQ_METHODS kTimebaseMethods[7] = {
    method<&Timebase::control>,          // 0
    _ksq_dev_bad_method,                 //
    _ksq_dev_bad_method,                 //
    method<&Timebase::now>,              // 3
    method<&Timebase::set_time>,         // 4
    method<&Timebase::to_microseconds>,  // 5
    method<&Timebase::to_ticks>,         // 6
};

// The counter runs in every power state, so the offset is only set at the first start.
KSQ_status Timebase::start() {
  set_rate(TickRate(read_counter_frequency()));
  if (!rdi_mapped) offset = __ksq_patch__ksq_dev_timebase_offset.read();
  return KSQ_dev_map_registers(this);
}

void Timebase::set_time(u64 ticks) {
  const InterruptGuard off;
  offset = ticks - read_counter();
}

KSQ_status Timebase::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP: break;
    case KSQ_DEV_RESET: offset = 0; break;
    case KSQ_DEV_IDLE: suspended_at = now(); break;
    case KSQ_DEV_WAKE: set_time(suspended_at); break;
    case KSQ_TIMEBASE_SET_FREQUENCY:
      KSQ_ASSERT(argument != 0, "argument1");
      set_rate(TickRate(static_cast<u32>(argument)));
      break;
    default: return _ksq_dev_common_control(kTimebaseMethods, selector, argument, result);
  }
  return KSQ_ST_OK;
}

u64 KSQ_timebase_get_time(KSQ_dev_handle* device) {
  const auto& timebase = *static_cast<Timebase*>(device);
  return timebase.to_microseconds(timebase.now());
}

u64 _ksq_timebase_now() { return KSQ_DEV_TIMEBASE.now(); }
u64 _ksq_timer_ticks_to_us(u64 ticks) { return KSQ_DEV_TIMEBASE.to_microseconds(ticks); }
u64 _ksq_timer_us_to_ticks(u64 microseconds) { return KSQ_DEV_TIMEBASE.to_ticks(microseconds); }

void _ksq_delay_ticks(s64 microseconds) {
  if (microseconds < 1) return;
  const u64 start = KSQ_timebase_get_time(&KSQ_DEV_TIMEBASE);
  while (KSQ_timebase_get_time(&KSQ_DEV_TIMEBASE) - start <= static_cast<u64>(microseconds)) {
  }
}
