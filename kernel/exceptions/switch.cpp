#include "kernel/assert.h"
#include "kernel/devices/dev_kic.h"
#include "kernel/exceptions/exception.h"
#include "kernel/threads/scheduler.h"
#include "kernel/time/generic_timebase.h"
#include "kernel/trace/pulvo.h"

u64 __ksq_arch_interrupted_pc;

namespace {
[[gnu::noinline]] void dispatch_and_account() {
  _ksq_pulvo_interrupt_began();
  KSQ_dev_wrapper_icu.dispatch(InterruptController::kNormal);
  _ksq_pulvo_interrupt_ended();
}
}  // namespace

bool _ksq_arch_interrupt() {
  if (_ksq_pulvo_active) [[unlikely]]
    dispatch_and_account();
  else
    KSQ_dev_wrapper_icu.dispatch(InterruptController::kNormal);
  return _ksq_switch_requested;
}

void _ksq_arch_fast_interrupt() { KSQ_dev_wrapper_icu.dispatch(InterruptController::kFast); }

namespace {
inline bool switch_to_best_thread() {
  _ksq_switch_requested = false;
  _ksq_thread* const current = _ksq_current_threads[0];
  KSQ_ASSERT(current != KSQ_THREAD_INIT_THREAD, "_ksq_current_threads[cpu_id] != KSQ_THREAD_INIT_THREAD");
  _ksq_thread* const next = _ksq_scheduler_choose(current);
  if (next == current) return false;
  _ksq_current_threads[0] = next;
  _ksq_arch_set_context(next->context);
  return true;
}

[[gnu::noinline]] bool switch_and_account() {
  const u64 called = KSQ_DEV_TIMEBASE.now();
  return _ksq_pulvo_scheduled(called, switch_to_best_thread());
}
}  // namespace

bool _ksq_arch_svc_handler() { return _ksq_pulvo_active ? switch_and_account() : switch_to_best_thread(); }
