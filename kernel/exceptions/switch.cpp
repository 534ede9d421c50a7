#include "kernel/assert.h"
#include "kernel/devices/dev_kic.h"
#include "kernel/exceptions/exception.h"
#include "kernel/threads/scheduler.h"
#include "kernel/time/generic_timebase.h"
#include "kernel/trace/pulvo.h"

u64 __ksq_arch_interrupted_pc;

namespace {
inline void handle_all() {
  do KSQ_dev_wrapper_icu.handle_next();
  while (_ksq_is_irq_pending());
}

[[gnu::noinline]] void handle_and_account() {
  _ksq_pulvo_interrupt_began();
  handle_all();
  _ksq_pulvo_interrupt_ended();
}
}  // namespace

bool _ksq_arch_interrupt() {
  if (_ksq_pulvo_active) [[unlikely]]
    handle_and_account();
  else
    handle_all();
  return _ksq_switch_requested;
}

void _ksq_arch_fast_interrupt() { KSQ_dev_wrapper_icu.dispatch(InterruptController::kFast); }

// From here on another thread runs, if there is a better one than the one that was interrupted.
bool _ksq_arch_svc_handler() {
  _ksq_switch_requested = false;
  _ksq_thread* const current = _ksq_current_threads[0];
  KSQ_ASSERT(current != KSQ_THREAD_INIT_THREAD, "_ksq_current_threads[cpu_id] != KSQ_THREAD_INIT_THREAD");
  _ksq_thread* const next = _ksq_scheduler_choose(current);
  if (next == current) return false;
  if (_ksq_scheduler.hold != Scheduler::none) [[unlikely]] {
    _ksq_scheduler.switch_deferred = true;
    return false;
  }
  _ksq_current_threads[0] = next;
  _ksq_arch_set_context(next->context);
  if (_ksq_pulvo_active) [[unlikely]]
    _ksq_pulvo_switched(next);
  return true;
}
