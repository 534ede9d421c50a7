// The records of all threads, from creation to reclamation.
#pragma once
#include "kernel/threads/thread.h"

KSQ_status _ksq_thread_enlist(_ksq_thread* thread);     // gives it its id
bool _ksq_thread_is_listed(const _ksq_thread* thread);  // with the lock held; the record may be gone already
void _ksq_thread_free(_ksq_thread* thread);             // with all that the kernel has allocated for it

void _ksq_threads_add_crash_section();  // once
