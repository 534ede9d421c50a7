#include "kernel/scheduler/scheduler.h"

#include <utility>

#include "kernel/assert.h"
#include "kernel/core/wait.h"
#include "kernel/scheduler/semaphore_waiters.h"

Scheduler _ksq_scheduler;
_ksq_thread* _ksq_current_threads[1] = {KSQ_THREAD_INIT_THREAD};

namespace {
[[noreturn]] void abort_invalid_context_switch(bool masked, bool blocking) {
  KSQ_abort("ThIntr:%u,%u,%u,%u", KSQ_thread_get_current_id(), masked, !_ksq_scheduler_preemption_enabled(),
            blocking);
}

// Yields when switching threads is not allowed: only requests a switch, which follows at the end of the interrupt
// handler or of Scheduler::hold.
[[gnu::cold]] void request_yield() {
  const UnmeasuredInterruptGuard guard;
  if (_ksq_scheduler.hold == Scheduler::starting_up) return;
  _ksq_thread* const self = _ksq_current_threads[0];
  _ksq_thread* const next = _ksq_scheduler.runnable.next_with_same_priority(self);
  if (next != self) preempt(next, guard);
}
}  // namespace

void _ksq_reschedule() {
  const UnmeasuredInterruptGuard guard;
  reschedule(guard);
}

void switch_to(_ksq_thread* next, u64 masks) {
  _ksq_current_threads[0] = next;
  if (const u8 readers = _ksq_pulvo_active) [[unlikely]]
    return readers & kTracingActive ? _ksq_pulvo_trace_and_switch(next, masks)
                                    : _ksq_pulvo_account_and_switch(next, masks);
  _ksq_arch_switch_to(next->context, masks);
}

void abort_on_invalid_switch() { abort_invalid_context_switch(true, false); }

void abort_on_invalid_blocking(bool masked) { abort_invalid_context_switch(masked, true); }

// Idles until the thread is runnable. If an interrupt handler wakes other threads, they run before it returns.
void idle_until_runnable(const _ksq_thread* self) {
  do {
    if (_ksq_pulvo_active) _ksq_pulvo_begin_wait();  // its end is accounted for when the interrupt is handled
    _ksq_platform_wait_for_interrupt();
    _ksq_arch_take_interrupt(_ksq_get_masks());  // cheaper than the exception that the next line would cause
    _ksq_take_events();
  } while (self->kq_state != KSQ_THRSTATE_RUNNABLE);
}

void remove_from_lists(_ksq_thread* thread) {
  switch (thread->kq_state) {
    case KSQ_THRSTATE_SEMAPHORE_WAIT: stop_waiting_for_semaphores(thread); break;
    case KSQ_THRSTATE_LOCK_WAIT: stop_waiting_for_lock(thread); break;
    case KSQ_THRSTATE_RUNNABLE: _ksq_scheduler.runnable.remove(thread); [[fallthrough]];
    case KSQ_THRSTATE_BLOCKED: cancel_event_wait(thread); break;
    case KSQ_THRSTATE_SUSPENDED:
    case KSQ_THRSTATE_ENDED: break;
  }
  thread->kq_wait_obj = 0;
}

void end_wait(_ksq_thread* thread, KSQ_status status, const UnmeasuredInterruptGuard& guard) {
  switch (thread->kq_state) {
    case KSQ_THRSTATE_RUNNABLE:
      if (cancel_event_wait(thread)) thread->wait_status = status;
      return;
    case KSQ_THRSTATE_SUSPENDED:
    case KSQ_THRSTATE_ENDED: return;
    default: break;
  }
  thread->wait_status = status;
  remove_from_lists(thread);
  _ksq_thread_unblock(thread);
  reschedule(guard);  // the running thread may have lost the priority that it inherited
}

// Lets other threads of the same priority run. switch_to restores the caller's interrupt masks, so nothing is left to
// do after it.
void KSQ_thread_yield() {
  const u64 masks = _ksq_get_masks();
  if (_ksq_masks_irq(masks) || _ksq_scheduler.hold != Scheduler::none) [[unlikely]]
    return request_yield();
  _ksq_mask_events();
  _ksq_thread* const self = _ksq_current_threads[0];
  _ksq_thread* const next = _ksq_scheduler.runnable.next_with_same_priority(self);
  if (next != self) return switch_to(next, masks);
  _ksq_restore_masks(masks);
}

// Returns whether preemption was already disabled. Does nothing during start-up, when there is no preemption anyway.
bool _ksq_scheduler_disable_preemption() {
  const Scheduler::HoldReason previous = _ksq_scheduler.hold;
  if (previous == Scheduler::none) _ksq_scheduler.hold = Scheduler::preemption_disabled;
  return previous == Scheduler::preemption_disabled;
}

void _ksq_scheduler_enable_preemption(bool previous) {
  const UnmeasuredInterruptGuard
      guard;  // interrupt handlers must see `hold` and `switch_pending` change together
  if (previous || _ksq_scheduler.hold != Scheduler::preemption_disabled) return;
  _ksq_scheduler.hold = Scheduler::none;
  if (std::exchange(_ksq_scheduler.switch_pending, false)) reschedule(guard);
}

bool _ksq_scheduler_preemption_enabled() { return _ksq_scheduler.hold != Scheduler::preemption_disabled; }
bool _ksq_scheduler_has_only_caller() {
  return _ksq_scheduler.runnable.is_only_ready_thread(_ksq_current_threads[0]);
}

u32 KSQ_thread_get_id_from_thread_pointer(const _ksq_thread* thread) {
  constexpr u32 kNoThread = ~0u;
  return thread == KSQ_THREAD_NONE || thread == KSQ_THREAD_INIT_THREAD ? kNoThread : thread->id;
}
u32 KSQ_thread_get_current_id() { return KSQ_thread_get_id_from_thread_pointer(_ksq_current_threads[0]); }
