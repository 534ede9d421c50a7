// Binary semaphores. A signal wakes the waiting thread with the highest priority or, if there is none, is kept for the next
// wait. Signal in threads or interrupt handlers, wait only in threads. Durations are in microseconds.
#pragma once
#include "kernel/scheduler/semaphore_record.h"
#include "kernel/status.h"

KSQ_status KSQ_semaphore_init(_ksq_semaphore* semaphore);
KSQ_status _ksq_semaphore_destroy(_ksq_semaphore* semaphore);
KSQ_status KSQ_semaphore_signal(_ksq_semaphore* semaphore);  // KSQ_ST_NOTHING_TO_DO: no thread waited
KSQ_status KSQ_semaphore_wait(_ksq_semaphore* semaphore);
KSQ_status KSQ_semaphore_wait_timeout(_ksq_semaphore* semaphore, s64 duration);
KSQ_status KSQ_semaphore_try(_ksq_semaphore* semaphore);  // KSQ_ST_BUSY when not signalled
KSQ_status KSQ_semaphore_status(const _ksq_semaphore* semaphore);

// Waits until any semaphore in a null-terminated list is signalled, and takes it. If several are, takes the first of them.
KSQ_status KSQ_semaphore_wait_multiple(_ksq_semaphore** signalled, _ksq_semaphore* const* list);
// Allocates nubs, which link a waiting thread to a semaphore, for KSQ_semaphore_wait_multiple.
KSQ_status KSQ_semaphore_preallocate(u32 count, u32 flag);
