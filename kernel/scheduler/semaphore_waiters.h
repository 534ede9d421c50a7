// The threads that wait on a semaphore, and the primitives for waiting and signalling; see scheduler.h.
#pragma once
#include "kernel/scheduler/scheduler.h"
#include "kernel/scheduler/semaphore_record.h"

constexpr u64 kSemaphoreEmpty = 0, kSemaphoreSignalled = 1;  // other values are the top waiter's nub

inline _ksq_semaphore_nub* top_waiter(const _ksq_semaphore* semaphore) {
  return semaphore->value > kSemaphoreSignalled ? reinterpret_cast<_ksq_semaphore_nub*>(semaphore->value)
                                                : nullptr;
}

// Inserts the nub by its thread's priority, after waiters of the same priority.
void _ksq_semaphore_waiter_insert(_ksq_semaphore_nub* nub);
void _ksq_semaphore_waiter_unlink(_ksq_semaphore_nub* nub);

// These functions update every semaphore that a thread waits on: after its priority has changed, when it stops waiting,
// and when one of the semaphores is signalled.
void _ksq_semaphore_reprioritize_waiter(_ksq_thread* thread);
void stop_waiting_for_semaphores(_ksq_thread* thread);
[[gnu::cold]] void stop_waiting_for_others(_ksq_thread* thread, const _ksq_semaphore_nub* signalled);

// Removes the top waiter from this semaphore and from all others that it waits on.
inline _ksq_thread* remove_top_waiter(_ksq_semaphore* semaphore, _ksq_semaphore_nub* top) {
  _ksq_semaphore_nub* const next = top->next_waiter;
  semaphore->value = reinterpret_cast<u64>(next);
  if (next) next->previous_waiter = nullptr;
  _ksq_thread* const thread = top->thread;
  if (thread->nub.next_of_thread) stop_waiting_for_others(thread, top);
  return thread;
}

template <typename Guard>
[[gnu::always_inline]] inline void wake_top_waiter(_ksq_semaphore* semaphore, _ksq_semaphore_nub* top,
                                                   const Guard& guard) {
  _ksq_thread* const waiter = remove_top_waiter(semaphore, top);
  if (_ksq_thread_unblock(waiter)) preempt(waiter, guard);
}

[[gnu::always_inline]] inline KSQ_status signal(_ksq_semaphore* semaphore,
                                                const UnmeasuredInterruptGuard& guard) {
  _ksq_semaphore_nub* const top = top_waiter(semaphore);
  if (!top) {
    semaphore->value = kSemaphoreSignalled;
    return KSQ_ST_NOTHING_TO_DO;
  }
  wake_top_waiter(semaphore, top, guard);
  return KSQ_ST_OK;
}

[[gnu::always_inline]] inline KSQ_status wait(_ksq_semaphore* semaphore,
                                              const UnmeasuredInterruptGuard& guard) {
  if (semaphore->value == kSemaphoreSignalled) {
    semaphore->value = kSemaphoreEmpty;
    return KSQ_ST_OK;
  }
  _ksq_thread* const self =
      block_current_thread(KSQ_THRSTATE_SEMAPHORE_WAIT, reinterpret_cast<u64>(semaphore), guard);
  self->wait_status = KSQ_ST_OK;
  self->nub.semaphore = semaphore;
  if (semaphore->value == kSemaphoreEmpty) [[likely]] {
    self->nub.next_waiter = self->nub.previous_waiter = nullptr;
    semaphore->value = reinterpret_cast<u64>(&self->nub);
  } else {
    _ksq_semaphore_waiter_insert(&self->nub);
  }
  wait_until_scheduled(self);
  return self->wait_status;
}
