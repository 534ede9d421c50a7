// The list of all threads, from creation until they are freed.
#pragma once
#include "kernel/threads/thread.h"

KSQ_status _ksq_thread_enlist(_ksq_thread* thread);  // assigns its id
// The caller must hold _ksq_thread_list_lock; `thread` may already be freed.
bool _ksq_thread_is_listed(const _ksq_thread* thread);
void _ksq_thread_free(_ksq_thread* thread);  // frees the record and all memory it owns

void _ksq_threads_add_crash_section();  // adds the list of threads to the crash log; later calls do nothing
