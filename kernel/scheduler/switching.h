// The scheduler's functions for threads and interrupt handlers.
#pragma once
#include "kernel/status.h"

struct _ksq_thread;

// Wake one thread or all threads that wait for an event. To wait for one, use wait_until in kernel/threads/wait.h.
KSQ_status _ksq_thread_wakeup_one(const void* wait_object);  // KSQ_ST_NOTHING_TO_DO: no thread waited
KSQ_status _ksq_thread_wakeup_all(const void* wait_object);

void KSQ_thread_yield();  // lets other runnable threads of the same priority run
void _ksq_thread_set_base_priority(_ksq_thread* thread, u32 priority);  // a null `thread` means the caller
void _ksq_reschedule();                    // call after a change that may let another thread run
bool _ksq_scheduler_disable_preemption();  // returns whether it was already disabled
void _ksq_scheduler_enable_preemption(bool previous);
bool _ksq_scheduler_preemption_enabled();
// Returns whether no other thread is runnable; call with interrupts masked.
bool _ksq_scheduler_has_only_caller();

class PreemptionGuard {
 public:
  PreemptionGuard() : previous_(_ksq_scheduler_disable_preemption()) {}
  ~PreemptionGuard() { _ksq_scheduler_enable_preemption(previous_); }
  PreemptionGuard(const PreemptionGuard&) = delete;

 private:
  bool previous_;
};
