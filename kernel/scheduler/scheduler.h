// The primitives from which all blocking and waking is built. They must run with interrupts masked, which is sufficient
// mutual exclusion on a single core, and take the guard that masks them as proof.
//
//   const UnmeasuredInterruptGuard guard;
//   _ksq_thread* const self = block_current_thread(state, object, guard);
//   ...                                                            // record the waiting thread
//   wait_until_scheduled(self);
//
//   const UnmeasuredInterruptGuard guard;
//   if (_ksq_thread_unblock(thread)) preempt(thread, guard);
//
// Interrupt handlers run with interrupts masked already and pass InterruptsAlreadyMasked, which generates no code.
#pragma once
#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/scheduler/run_queues.h"
#include "kernel/scheduler/switching.h"

struct Scheduler {
  // The reason why the running thread is currently not preempted, even by a thread of higher priority.
  enum HoldReason : u8 { none, preemption_disabled, starting_up };

  RunQueues runnable;
  HoldReason hold = starting_up;
  bool switch_pending = false;  // switch threads when the interrupt handler or the hold ends

  // Threads that wait for events or have announced that they will, and threads that wait for locks, oldest first.
  List<_ksq_thread, EventList> event_waiters;
  List<_ksq_thread, RunList> lock_waiters;
};
extern Scheduler _ksq_scheduler;

struct InterruptsAlreadyMasked {
  static constexpr bool were_masked() { return true; }
};

inline _ksq_thread* _ksq_scheduler_choose(_ksq_thread* current) {
  if (_ksq_scheduler.runnable.is_empty()) return current;
  _ksq_thread* const best = _ksq_scheduler.runnable.best();
  KSQ_ASSERT(best->kq_state == KSQ_THRSTATE_RUNNABLE, "KSQ_THRSTATE_RUNNABLE == best->kq_state");
  return best;
}

// Makes a thread runnable; it must not be in any list. Returns whether it should preempt the running thread.
inline bool _ksq_thread_unblock(_ksq_thread* thread) {
  thread->kq_state = KSQ_THRSTATE_RUNNABLE;
  thread->kq_wait_obj = 0;
  return _ksq_scheduler.runnable.add(thread);
}

// Switches to `next`. Returns when the calling thread is scheduled again, with `masks` as its interrupt masks.
void switch_to(_ksq_thread* next, u64 masks);

[[noreturn, gnu::cold]] void abort_on_invalid_switch();
// Switches to `next`, the highest-priority runnable thread: at once, or when the interrupt handler or Scheduler::hold
// ends.
template <typename Guard>
[[gnu::always_inline]] inline void preempt(_ksq_thread* next, const Guard& guard) {
  const bool is_handler = guard.were_masked() && !KSQ_arch_in_thread_context();
  if (is_handler || _ksq_scheduler.hold != Scheduler::none)
    _ksq_scheduler.switch_pending = true;
  else if (guard.were_masked()) [[unlikely]]
    abort_on_invalid_switch();
  else
    switch_to(next, _ksq_get_masks());
}

// Switches to the highest-priority runnable thread. Use this after making several threads runnable, or after lowering
// the priority of the running thread.
inline void reschedule(const UnmeasuredInterruptGuard& guard) {
  _ksq_thread* const current = _ksq_current_threads[0];
  _ksq_thread* const best = _ksq_scheduler_choose(current);
  if (best != current) preempt(best, guard);
}

// Cancels the thread's wait for an event, even if the thread has only announced this wait and has not blocked yet.
// Returns false if there is no such wait.
[[gnu::always_inline]] inline bool cancel_event_wait(_ksq_thread* thread) {
  if (!List<_ksq_thread, EventList>::remove_if_linked(thread)) return false;
  thread->kq_wait_obj = 0;
  return true;
}

[[noreturn, gnu::cold]] void abort_on_invalid_blocking(bool masked);
// For operations that rarely block: stops the image if a thread calls them with interrupts masked, even if this call
// would not block. Otherwise, such errors would be found late.
inline void check_may_block() {
  if (_ksq_scheduler.hold != Scheduler::none || KSQ_are_interrupts_enabled()) return;
  if (KSQ_arch_in_thread_context()) abort_on_invalid_blocking(true);
}

inline u64 address_of(const void* object) { return reinterpret_cast<u64>(object); }

// Removes the calling thread from the run queues. The caller must then call wait_until_scheduled.
[[gnu::always_inline]] inline _ksq_thread* block_current_thread(KSQ_thread_state state, u64 object,
                                                                const UnmeasuredInterruptGuard& guard) {
  if (guard.were_masked() || _ksq_scheduler.hold != Scheduler::none) [[unlikely]]
    abort_on_invalid_blocking(guard.were_masked());
  _ksq_thread* const self = _ksq_current_threads[0];
  cancel_event_wait(self);
  self->kq_state = state;
  self->kq_wait_obj = object;
  _ksq_scheduler.runnable.remove(self);
  return self;
}

// Runs other threads. Returns when the calling thread is runnable again and scheduled.
[[gnu::cold]] void idle_until_runnable(const _ksq_thread* self);
[[gnu::always_inline]] inline void wait_until_scheduled(const _ksq_thread* self) {
  if (_ksq_scheduler.runnable.is_empty()) [[unlikely]]
    idle_until_runnable(self);
  else
    switch_to(_ksq_scheduler.runnable.best(), _ksq_get_masks());
}

inline void wait_for_event(u64 object, const UnmeasuredInterruptGuard& guard) {
  _ksq_thread* const self = block_current_thread(KSQ_THRSTATE_BLOCKED, object, guard);
  _ksq_scheduler.event_waiters.append(self);
  wait_until_scheduled(self);
}

// Removes a thread other than the running one from all lists of the scheduler.
void remove_from_lists(_ksq_thread* thread);
void stop_waiting_for_lock(_ksq_thread* waiter);

// Ends a thread's wait, and sets its wait_status to `status`. If the thread has only announced with
// KSQ_THREAD_WAIT_OBJECT that it will wait, and has not blocked yet, it will not block.
void end_wait(_ksq_thread* thread, KSQ_status status, const UnmeasuredInterruptGuard& guard);

// Recalculates a thread's priority from its base priority and the waiters for its locks. Call reschedule afterwards.
void update_priority(_ksq_thread* thread);
void set_base_priority(_ksq_thread* thread, u32 priority, const UnmeasuredInterruptGuard& guard);
