// Frees threads that have ended, since a thread cannot free the stack that it runs on.
#pragma once
#include "kernel/threads/workloop.h"

// Runs the terminator in a thread of its own, named "Terminator".
KSQ_status KSQ_terminator_thread_init(void* stack_base = nullptr, u64 stack_size = 2048, u32 priority = 15);

// Alternatively, runs the terminator on an existing workloop: call this function, then add the source to that workloop.
KSQ_status _ksq_terminator_once_init();
extern KSQ_queue_event_source _ksq_terminator_source;

KSQ_status _ksq_thread_terminate_self();  // returns only on failure
// The thread must be suspended or about to suspend itself.
KSQ_status _ksq_terminator_enqueue(_ksq_thread* thread);

// Optional: called before a thread is freed.
extern void (*_ksq_thread_reclaim_hook)(_ksq_thread* thread);
