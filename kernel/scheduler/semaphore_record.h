// A semaphore, and the nubs that link waiting threads to it.
#pragma once
#include "common/types.h"

struct _ksq_thread;

struct _ksq_semaphore {
  u64 value = 0;  // 0: empty, 1: signalled, otherwise the top waiter's nub
};

// Every thread has a nub of its own. To wait on several semaphores at once, it needs further nubs.
struct _ksq_semaphore_nub {
  _ksq_thread* thread;
  _ksq_semaphore* semaphore;
  _ksq_semaphore_nub* next_of_thread;  // the same thread's nub on another semaphore
  _ksq_semaphore_nub* next_waiter;     // next waiter on the same semaphore, with the same or a lower priority
  _ksq_semaphore_nub* previous_waiter;
};
