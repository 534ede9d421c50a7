// Waiting for a condition that another thread or an interrupt handler makes true and announces with
// _ksq_thread_wakeup_all(object). A wake-up is not lost if it comes after the condition was checked, but before the
// thread blocks.
#pragma once
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"

template <typename Condition>
void wait_until(const void* object, Condition condition) {
  while (!condition()) {
    ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_WAIT_OBJECT, reinterpret_cast<u64>(object)));
    if (condition()) {
      ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_WAIT_OBJECT, 0));
      return;
    }
    ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_BLOCKED));
  }
}

// Waits until the condition holds, or until the timeout ends (KSQ_WAIT_FOREVER: no timeout). Returns whether the
// condition holds.
template <typename Condition>
bool wait_until(const void* object, u32 microseconds, Condition condition) {
  if (condition()) return true;
  if (microseconds == 0) return false;
  if (microseconds == KSQ_WAIT_FOREVER) {
    wait_until(object, condition);
    return true;
  }
  const u64 end = _ksq_timebase_now() + _ksq_timer_us_to_ticks(microseconds);
  _ksq_timer_call call{.callback = [](void* waited) { ignore(_ksq_thread_wakeup_all(waited)); },
                       .argument = const_cast<void*>(object)};
  KSQ_timer_call_after(&call, microseconds);
  wait_until(object, [&] { return condition() || _ksq_timebase_now() >= end; });
  KSQ_timer_cancel(&call);
  return condition();
}

// Blocks the calling thread for the given time.
inline void sleep_for(u32 microseconds) {
  const u8 never_signalled = 0;
  wait_until(&never_signalled, microseconds, [] { return false; });
}
