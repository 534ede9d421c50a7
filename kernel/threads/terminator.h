// Reclaims threads that have ended: nobody can free the stack he stands on.
#pragma once
#include "kernel/threads/workloop.h"

// The terminator as a thread of its own, "Terminator".
KSQ_status KSQ_terminator_thread_init(void* stack_base = nullptr, u64 stack_size = 2048, u32 priority = 15);

// Or as one of the event sources of another workloop: add the source to it after the set-up.
KSQ_status _ksq_terminator_once_init();
extern KSQ_queue_event_source _ksq_terminator_source;

KSQ_status _ksq_thread_terminate_self();                  // returns only if that is impossible
KSQ_status _ksq_terminator_enqueue(_ksq_thread* thread);  // one that is suspended or about to be

// Optional: called before a thread is reclaimed.
extern void (*_ksq_thread_reclaim_hook)(_ksq_thread* thread);
