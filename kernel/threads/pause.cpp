#include "kernel/scheduler/scheduler.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"

void KSQ_scheduler_pause(s64 microseconds) {
  if (microseconds < 1) return;
  _ksq_timer_call call{.callback = [](void* self) { ignore(_ksq_thread_wakeup_all(self)); },
                       .argument = &call};
  const UnmeasuredInterruptGuard guard;
  KSQ_timer_call_after(&call, static_cast<u64>(microseconds));
  wait_for_event(address_of(&call), guard);
  KSQ_timer_cancel(&call);  // needed if the wait was aborted
}
