#include "kernel/native/threads.h"

#include "kernel/native/hooks.h"
#include "kernel/native/stopped.h"
#include "kernel/scheduler/scheduler.h"
#include "kernel/threads/thread.h"

std::function<void()> native_while_blocked;
u32 native_priority = 15;

namespace {
u64 waits_on = 0;

void block() {
  if (!waits_on) return;
  if (native_while_blocked) native_while_blocked();
  while (waits_on && native_await_interrupt && native_await_interrupt()) {
  }
  if (waits_on) throw Stopped("blocked for ever");
}
}  // namespace

KSQ_status KSQ_thread_set_attribute(_ksq_thread*, u32 attribute, u64 value) {
  if (attribute == KSQ_THREAD_WAIT_OBJECT) waits_on = value;
  if (attribute == KSQ_THREAD_STATE && value == KSQ_THRSTATE_BLOCKED) block();
  return KSQ_ST_OK;
}
KSQ_status _ksq_thread_wakeup_all(const void* wait_object) {
  if (waits_on != reinterpret_cast<u64>(wait_object)) return KSQ_ST_NOTHING_TO_DO;
  waits_on = 0;
  return KSQ_ST_OK;
}
KSQ_status _ksq_thread_wakeup_one(const void* wait_object) { return _ksq_thread_wakeup_all(wait_object); }

void _ksq_thread_set_base_priority(_ksq_thread*, u32 priority) { native_priority = priority; }
void set_base_priority(_ksq_thread*, u32 priority, const UnmeasuredInterruptGuard&) {
  native_priority = priority;
}
bool _ksq_scheduler_disable_preemption() { return false; }
void _ksq_scheduler_enable_preemption(bool) {}
