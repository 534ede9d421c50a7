// All initialised semaphores. The debug configuration keeps it to catch those that are initialised twice, for example
// because the memory of one has been given to another.
#pragma once
#include "kernel/status.h"

struct _ksq_semaphore;

KSQ_status _ksq_semaphore_register(const _ksq_semaphore* semaphore);
KSQ_status _ksq_semaphore_unregister(const _ksq_semaphore* semaphore);  // KSQ_ST_NOT_FOUND
