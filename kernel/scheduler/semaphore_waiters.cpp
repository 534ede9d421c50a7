#include "kernel/scheduler/semaphore_waiters.h"

void _ksq_semaphore_waiter_insert(_ksq_semaphore_nub* nub) {
  _ksq_semaphore_nub* previous = nullptr;
  _ksq_semaphore_nub* next = top_waiter(nub->semaphore);
  while (next && next->thread->priority >= nub->thread->priority) {
    previous = next;
    next = next->next_waiter;
  }
  nub->previous_waiter = previous;
  nub->next_waiter = next;
  if (next) next->previous_waiter = nub;
  if (previous)
    previous->next_waiter = nub;
  else
    nub->semaphore->value = reinterpret_cast<u64>(nub);
}

void _ksq_semaphore_waiter_unlink(_ksq_semaphore_nub* nub) {
  if (nub->next_waiter) nub->next_waiter->previous_waiter = nub->previous_waiter;
  if (nub->previous_waiter)
    nub->previous_waiter->next_waiter = nub->next_waiter;
  else
    nub->semaphore->value = reinterpret_cast<u64>(nub->next_waiter);
}

// Ends the thread's waits on all other semaphores. Stores the signalled semaphore in the thread's own nub, where the
// thread finds it when it wakes.
void stop_waiting_for_others(_ksq_thread* thread, const _ksq_semaphore_nub* signalled) {
  for (_ksq_semaphore_nub* nub = &thread->nub; nub; nub = nub->next_of_thread)
    if (nub != signalled) _ksq_semaphore_waiter_unlink(nub);
  thread->nub.semaphore = signalled->semaphore;
}

void stop_waiting_for_semaphores(_ksq_thread* thread) {
  for (_ksq_semaphore_nub* nub = &thread->nub; nub; nub = nub->next_of_thread)
    _ksq_semaphore_waiter_unlink(nub);
}

void _ksq_semaphore_reprioritize_waiter(_ksq_thread* thread) {
  for (_ksq_semaphore_nub* nub = &thread->nub; nub; nub = nub->next_of_thread) {
    _ksq_semaphore_waiter_unlink(nub);
    _ksq_semaphore_waiter_insert(nub);
  }
}
