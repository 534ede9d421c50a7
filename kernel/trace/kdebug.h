// Debug events of 32 bytes, filtered by class and subclass, that the host drains through endpoint 3.
#pragma once
#include "kernel/status.h"

void KSQ_kdebug_init();
void KSQ_kdebug_set_time_type();
void _ksq_kdebug_alloc_local_ring();
void _ksq_kdebug_set_default_filter();
// The event written, or null when it was dropped.
const void* _ksq_kdebug_record(u32 debug_id, u32 count, u64 first = 0, u64 second = 0, u64 third = 0,
                               u64 fourth = 0, u64 fifth = 0);
