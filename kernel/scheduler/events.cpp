// Waiting for events. An event is any address, used only as an identifier.
#include "kernel/assert.h"
#include "kernel/scheduler/scheduler.h"

namespace {
// Wakes a thread that waits for an event. If the thread has not blocked yet, but only announced the event with
// KSQ_THREAD_WAIT_OBJECT, cancels the announcement, so that the thread will not block. Returns whether the thread
// should preempt the running one.
bool wake(_ksq_thread* thread) {
  const bool is_blocked = thread->kq_state == KSQ_THRSTATE_BLOCKED;
  cancel_event_wait(thread);
  return is_blocked && _ksq_thread_unblock(thread);
}

bool wakes_before(const _ksq_thread& a, const _ksq_thread& b) {
  if (a.priority != b.priority) return a.priority > b.priority;
  return a.kq_state == KSQ_THRSTATE_BLOCKED && b.kq_state != KSQ_THRSTATE_BLOCKED;
}
}  // namespace

KSQ_status _ksq_thread_wakeup_all(const void* wait_object) {
  KSQ_ASSERT(wait_object != nullptr, "wait_obj != 0");
  const UnmeasuredInterruptGuard guard;
  bool found = false, should_switch = false;
  for (_ksq_thread& thread : _ksq_scheduler.event_waiters)
    if (thread.kq_wait_obj == address_of(wait_object)) {
      found = true;
      should_switch |= wake(&thread);
    }
  if (should_switch) reschedule(guard);
  return found ? KSQ_ST_OK : KSQ_ST_NOTHING_TO_DO;
}

KSQ_status _ksq_thread_wakeup_one(const void* wait_object) {
  KSQ_ASSERT(wait_object != nullptr, "wait_obj != 0");
  const UnmeasuredInterruptGuard guard;
  _ksq_thread* best = nullptr;
  for (_ksq_thread& thread : _ksq_scheduler.event_waiters)
    if (thread.kq_wait_obj == address_of(wait_object) && (!best || wakes_before(thread, *best)))
      best = &thread;
  if (!best) return KSQ_ST_NOTHING_TO_DO;
  if (wake(best)) preempt(best, guard);
  return KSQ_ST_OK;
}
