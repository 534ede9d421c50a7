// The steps that all blocking and waking is made of. Masking interrupts excludes everybody else on the one core, so
// they take the guard that does it as proof.
//
//   const InterruptsBrieflyOff guard;
//   _ksq_thread* const self = stop_running(state, object, guard);
//   ...                                                            // note down who waits
//   wait_for_turn(self);
//
//   const InterruptsBrieflyOff guard;
//   if (_ksq_thread_unblock(thread)) preempt(thread, guard);
//
// Handlers have them masked anyway, and say so with InterruptsOffAnyway, which takes no instructions.
#pragma once
#include "kernel/assert.h"
#include "kernel/exceptions/interrupts.h"
#include "kernel/threads/run_queues.h"
#include "kernel/trace/pulvo.h"

struct Scheduler {
  // The running thread goes on, whoever becomes runnable.
  enum Hold : u8 { none, preemption_disabled, starting_up };

  RunQueues runnable;
  Hold hold = starting_up;
  bool switch_wanted = false;  // another thread is to run at the end of the handler, or of the hold

  // Threads that wait for events or are about to, and those that wait for locks; each in the order they began.
  List<_ksq_thread, EventList> event_waiters;
  List<_ksq_thread, RunList> lock_waiters;
};
extern Scheduler _ksq_scheduler;

struct InterruptsOffAnyway {
  static constexpr bool were_masked() { return true; }
};

inline _ksq_thread* _ksq_scheduler_choose(_ksq_thread* current) {
  if (_ksq_scheduler.runnable.is_empty()) return current;
  _ksq_thread* const best = _ksq_scheduler.runnable.best();
  KSQ_ASSERT(best->kq_state == KSQ_THRSTATE_RUNNABLE, "KSQ_THRSTATE_RUNNABLE == best->kq_state");
  return best;
}

// The thread is in no list. Whether it should run now.
inline bool _ksq_thread_unblock(_ksq_thread* thread) {
  thread->kq_state = KSQ_THRSTATE_RUNNABLE;
  thread->kq_wait_obj = 0;
  return _ksq_scheduler.runnable.add(thread);
}

// The calling thread gives way. Returns when it is its turn again, with these interrupt masks.
void switch_to(_ksq_thread* next, u64 masks);

// The given thread is the best one and should run now.
[[noreturn, gnu::cold]] void refuse_to_switch();
template <typename Guard>
[[gnu::always_inline]] inline void preempt(_ksq_thread* by, const Guard& guard) {
  const bool is_handler = guard.were_masked() && !KSQ_arch_in_thread_context();
  if (is_handler || _ksq_scheduler.hold != Scheduler::none)
    _ksq_scheduler.switch_wanted = true;
  else if (guard.were_masked()) [[unlikely]]
    refuse_to_switch();
  else
    switch_to(by, _ksq_get_masks());
}

// Where more than one thread has changed, or one has become less urgent.
inline void reschedule(const InterruptsBrieflyOff& guard) {
  _ksq_thread* const current = _ksq_current_threads[0];
  _ksq_thread* const best = _ksq_scheduler_choose(current);
  if (best != current) preempt(best, guard);
}

// Whether the thread waited for an event or had announced that.
[[gnu::always_inline]] inline bool forget_event(_ksq_thread* thread) {
  if (!List<_ksq_thread, EventList>::remove_visibly(thread)) return false;
  thread->kq_wait_obj = 0;
  return true;
}

[[noreturn, gnu::cold]] void refuse_to_block(bool masked);
// For what blocks so rarely that a thread which must not would go unnoticed.
inline void check_may_block() {
  if (_ksq_scheduler.hold != Scheduler::none || KSQ_are_interrupts_enabled()) return;
  if (KSQ_arch_in_thread_context()) refuse_to_block(true);
}

inline u64 address_of(const void* object) { return reinterpret_cast<u64>(object); }

// The calling thread is in no list from here on.
[[gnu::always_inline]] inline _ksq_thread* stop_running(KSQ_thread_state state, u64 object,
                                                        const InterruptsBrieflyOff& guard) {
  if (guard.were_masked() || _ksq_scheduler.hold != Scheduler::none) [[unlikely]]
    refuse_to_block(guard.were_masked());
  _ksq_thread* const self = _ksq_current_threads[0];
  forget_event(self);
  self->kq_state = state;
  self->kq_wait_obj = object;
  _ksq_scheduler.runnable.remove(self);
  return self;
}

// Returns when somebody has made the calling thread runnable and it is its turn.
[[gnu::cold]] void wait_in_place(const _ksq_thread* self);
[[gnu::always_inline]] inline void wait_for_turn(const _ksq_thread* self) {
  if (_ksq_scheduler.runnable.is_empty()) [[unlikely]]
    wait_in_place(self);
  else
    switch_to(_ksq_scheduler.runnable.best(), _ksq_get_masks());
}

inline void wait_for_event(u64 object, const InterruptsBrieflyOff& guard) {
  _ksq_thread* const self = stop_running(KSQ_THRSTATE_BLOCKED, object, guard);
  _ksq_scheduler.event_waiters.append(self);
  wait_for_turn(self);
}

// Takes a thread that does not run out of whatever list it is in.
void withdraw(_ksq_thread* thread);
void leave_lock(_ksq_thread* waiter);

// A thread waits no longer, or will not begin the wait that it has announced. Its wait_status becomes the given one.
void end_wait(_ksq_thread* thread, KSQ_status status, const InterruptsBrieflyOff& guard);

// After a change of what its priority depends on. It may call for a switch, see reschedule.
void update_priority(_ksq_thread* thread);
void set_base_priority(_ksq_thread* thread, u32 priority, const InterruptsBrieflyOff& guard);
