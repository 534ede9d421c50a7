// Binary semaphores. Waiters are woken one per signal, by priority; a signal without waiters is kept for the next
// wait. Signal from anywhere, wait only in threads. Durations are microseconds.
#pragma once
#include "kernel/status.h"

struct _ksq_semaphore {
  u64 value = 0;  // 0 empty, 1 signalled, else the nub of the top waiter
};

KSQ_status KSQ_semaphore_init(_ksq_semaphore* semaphore);
KSQ_status _ksq_semaphore_destroy(_ksq_semaphore* semaphore);
KSQ_status KSQ_semaphore_signal(_ksq_semaphore* semaphore);  // KSQ_ST_NOTHING_TO_DO: none waited
KSQ_status KSQ_semaphore_wait(_ksq_semaphore* semaphore);
KSQ_status KSQ_semaphore_wait_timeout(_ksq_semaphore* semaphore, s64 duration);
KSQ_status KSQ_semaphore_try(_ksq_semaphore* semaphore);  // KSQ_ST_BUSY when not signalled
KSQ_status KSQ_semaphore_status(const _ksq_semaphore* semaphore);

// Waits until one semaphore of a null-terminated list is signalled and takes it; the first in the list, if several are.
KSQ_status KSQ_semaphore_wait_multiple(_ksq_semaphore** signalled, _ksq_semaphore* const* list);
KSQ_status KSQ_semaphore_preallocate(u32 count, u32 flag);  // nubs, for waits on several semaphores
