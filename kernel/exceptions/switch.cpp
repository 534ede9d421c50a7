#include "kernel/assert.h"
#include "kernel/devices/dev_kic.h"
#include "kernel/exceptions/exception.h"
#include "kernel/threads/scheduler.h"
#include "kernel/trace/pulvo.h"

u64 __ksq_arch_interrupted_pc;

namespace {
[[gnu::noinline]] void dispatch_and_account() {
  _ksq_pulvo_transition_context(kToInterrupt, true, false);
  KSQ_dev_wrapper_icu.dispatch(InterruptController::kNormal);
  _ksq_pulvo_transition_context(kToThread, false, false);
  _ksq_pulvo_notify_listener();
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
  _ksq_pulvo_transition_context(kToException, true, false);
  const bool has_switched = switch_to_best_thread();
  _ksq_pulvo_transition_context(kToThread, has_switched, false);
  return has_switched;
}
}  // namespace

bool _ksq_arch_svc_handler() { return _ksq_pulvo_active ? switch_and_account() : switch_to_best_thread(); }
