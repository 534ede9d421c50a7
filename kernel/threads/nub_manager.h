// A nub links a waiting thread to a semaphore. Every thread has one of its own; the additional ones for waiting on several
// semaphores at once come from a pool that grows as needed.
#pragma once
#include "kernel/status.h"

struct _ksq_semaphore;
struct _ksq_thread;

struct _ksq_semaphore_nub {
  _ksq_thread* thread;
  _ksq_semaphore* semaphore;
  _ksq_semaphore_nub* next_of_thread;  // the same thread's nub on another semaphore
  _ksq_semaphore_nub* next_waiter;     // on the same semaphore, by descending priority
  _ksq_semaphore_nub* previous_waiter;
};

// Takes `count` nubs, linked through next_of_thread. Returns KSQ_ST_NO_MEMORY if the pool cannot grow.
KSQ_status _ksq_nubs_take(u32 count, _ksq_semaphore_nub** chain);
void _ksq_nubs_give_back(_ksq_semaphore_nub* chain);
