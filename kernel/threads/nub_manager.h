// Nubs: who waits on which semaphore. A thread brings one along for its own waits; the others, for waits on several
// semaphores at once, come from a pool that grows as needed.
#pragma once
#include "kernel/status.h"

struct _ksq_semaphore;
struct _ksq_thread;

struct _ksq_semaphore_nub {
  _ksq_thread* thread;
  _ksq_semaphore* semaphore;
  _ksq_semaphore_nub* next_of_thread;  // on the other semaphores that the thread waits on
  _ksq_semaphore_nub* next_waiter;     // on the same semaphore, in the order of priority
  _ksq_semaphore_nub* previous_waiter;
};

// So many nubs as a chain through next_of_thread. KSQ_ST_NO_MEMORY: the pool cannot grow.
KSQ_status _ksq_nubs_take(u32 count, _ksq_semaphore_nub** chain);
void _ksq_nubs_give_back(_ksq_semaphore_nub* chain);
