// The pool of nubs for threads that wait on several semaphores at once. It grows as needed.
#pragma once
#include "kernel/scheduler/semaphore_record.h"
#include "kernel/status.h"

// Takes `count` nubs, linked through next_of_thread. Returns KSQ_ST_NO_MEMORY if the pool cannot grow.
KSQ_status _ksq_nubs_allocate(u32 count, _ksq_semaphore_nub** chain);
void _ksq_nubs_release(_ksq_semaphore_nub* chain);
