// Reclaims threads that have ended: nobody can free the stack he stands on.
#pragma once
#include "kernel/threads/thread.h"

KSQ_status KSQ_terminator_thread_init(void* stack_base = nullptr, u64 stack_size = 2048, u32 priority = 15);
KSQ_status _ksq_thread_terminate_self();
extern void (*_ksq_thread_reclaim_hook)(_ksq_thread* thread);
