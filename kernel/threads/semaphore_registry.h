// Registry of all initialised semaphores, in the debug configuration only. It catches double initialisation, for example
// when the memory of a semaphore in use has been reused for another.
#pragma once
#include "kernel/status.h"

struct _ksq_semaphore;

KSQ_status _ksq_semaphore_register(const _ksq_semaphore* semaphore);
// Returns KSQ_ST_NOT_FOUND if the semaphore is not registered.
KSQ_status _ksq_semaphore_unregister(const _ksq_semaphore* semaphore);
