#include "kernel/scheduler/spinlock.h"

#include "kernel/assert.h"

void _ksq_spinlock_not_held() { KSQ_abort("SpUlck!Own"); }
