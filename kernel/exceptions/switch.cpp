#include "common/keep_address_in_register.h"
#include "kernel/assert.h"
#include "kernel/devices/interrupt_dispatch.h"
#include "kernel/exceptions/exception.h"
#include "kernel/scheduler/scheduler.h"
#include "kernel/time/generic_timebase.h"
#include "kernel/trace/accounts.h"

u64 __ksq_arch_interrupted_pc;

namespace {
inline void handle_pending_interrupts() {
  auto& controller = keep_address_in_register(KSQ_dev_wrapper_icu);
  do controller.handle_next();
  while (_ksq_is_irq_pending());
}

// Switches to a more urgent thread that has become ready and returns it. Returns null if there is none.
inline _ksq_thread* switch_if_pending() {
  Scheduler& scheduler = keep_address_in_register(_ksq_scheduler);
  if (!scheduler.switch_pending || scheduler.hold != Scheduler::none) return nullptr;
  scheduler.switch_pending = false;
  _ksq_thread* const current = _ksq_current_threads[0];
  KSQ_ASSERT(current != KSQ_THREAD_INIT_THREAD, "_ksq_current_threads[cpu_id] != KSQ_THREAD_INIT_THREAD");
  _ksq_thread* const next = _ksq_scheduler_choose(current);
  if (next == current) return nullptr;
  _ksq_current_threads[0] = next;
  return next;
}
inline ThreadFrame* frame_of(const _ksq_thread* next) { return next ? next->context : nullptr; }

[[gnu::noinline]] ThreadFrame* handle_interrupts() {
  handle_pending_interrupts();
  return frame_of(switch_if_pending());
}

// Like handle_interrupts(), but also records how much time interrupts and threads use. Reads the clock only once for
// both the end of the handler and the thread switch.
[[gnu::noinline]] ThreadFrame* handle_interrupts_with_accounting() {
  CpuTimeAccounts& accounts = cpu_time_accounts();
  accounts.enter_context(&accounts.interrupt, read_counter());
  handle_pending_interrupts();
  const _ksq_thread* const next = switch_if_pending();
  const u64 now = read_counter();
  if (next)
    accounts.begin_thread_period(next, now);
  else
    accounts.return_to_thread(now);
  return frame_of(next);
}

// Handles interrupts while a trace is active. The trace's reader is notified first, since that may make a more urgent
// thread runnable.
[[gnu::noinline]] ThreadFrame* handle_interrupts_with_trace() {
  _ksq_pulvo_interrupt_began();
  handle_pending_interrupts();
  _ksq_pulvo_interrupt_ended();
  const _ksq_thread* const next = switch_if_pending();
  if (next) _ksq_pulvo_switched(next);
  return frame_of(next);
}
}  // namespace

ThreadFrame* _ksq_arch_interrupt() {
  const u8 readers = _ksq_pulvo_active;
  if (readers & kTracingActive) [[unlikely]]
    return handle_interrupts_with_trace();
  return readers ? handle_interrupts_with_accounting() : handle_interrupts();
}

void _ksq_arch_fast_interrupt() { KSQ_dev_wrapper_icu.dispatch(InterruptController::kFiq); }

ThreadFrame* _ksq_arch_svc_handler() {
  const _ksq_thread* const next = switch_if_pending();
  if (next && _ksq_pulvo_active) [[unlikely]]
    _ksq_pulvo_switched(next);
  return frame_of(next);
}
