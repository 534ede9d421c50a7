#include "kernel/assert.h"
#include "kernel/scheduler/scheduler.h"
#include "kernel/threads/stack_watermark.h"
#include "kernel/threads/thread.h"

namespace {
constexpr u64 kMaxThreadMode = 2;

_ksq_thread* thread_or_current(_ksq_thread* thread) {
  if (!thread) thread = _ksq_current_threads[0];
  KSQ_ASSERT(thread != KSQ_THREAD_INIT_THREAD, "thread != KSQ_THREAD_INIT_THREAD");
  return thread;
}

KSQ_status resume(_ksq_thread* thread, const UnmeasuredInterruptGuard& guard) {
  switch (thread->kq_state) {
    case KSQ_THRSTATE_RUNNABLE: return KSQ_ST_OK;
    case KSQ_THRSTATE_ENDED: return KSQ_ST_BAD_STATE;
    case KSQ_THRSTATE_SUSPENDED:
      if (_ksq_thread_unblock(thread)) preempt(thread, guard);
      return KSQ_ST_OK;
    default: end_wait(thread, KSQ_ST_WAIT_ABORTED, guard); return KSQ_ST_OK;
  }
}

// Suspends or ends the thread: `state` is the new state. A waiting thread cannot be suspended, since it would miss its
// wake-up.
KSQ_status stop(_ksq_thread* thread, KSQ_thread_state state, const UnmeasuredInterruptGuard& guard) {
  if (thread == _ksq_current_threads[0]) {
    wait_until_scheduled(block_current_thread(state, 0, guard));
    return KSQ_ST_OK;
  }
  if (state == KSQ_THRSTATE_SUSPENDED && thread->kq_state != KSQ_THRSTATE_RUNNABLE) return KSQ_ST_BAD_STATE;
  remove_from_lists(thread);
  thread->kq_state = state;
  reschedule(guard);  // `thread` may have waited for a lock, whose owner then loses the inherited priority
  return KSQ_ST_OK;
}

KSQ_status set_state(_ksq_thread* thread, u64 state) {
  const UnmeasuredInterruptGuard guard;
  switch (state) {
    case KSQ_THRSTATE_RUNNABLE: return resume(thread, guard);
    case KSQ_THRSTATE_SUSPENDED:
    case KSQ_THRSTATE_ENDED: return stop(thread, static_cast<KSQ_thread_state>(state), guard);
    case KSQ_THRSTATE_BLOCKED:
      if (thread != _ksq_current_threads[0]) return KSQ_ST_INVALID;
      // If there is no wait object any more, the announced event has already occurred.
      if (thread->kq_wait_obj) wait_for_event(thread->kq_wait_obj, guard);
      return KSQ_ST_OK;
    default: return KSQ_ST_INVALID;
  }
}

KSQ_status prepare_event_wait(_ksq_thread* thread, u64 object) {
  const UnmeasuredInterruptGuard guard;
  if (thread->kq_state != KSQ_THRSTATE_RUNNABLE) return KSQ_ST_BAD_STATE;
  cancel_event_wait(thread);
  thread->wait_status = KSQ_ST_OK;
  if (!object) return KSQ_ST_OK;
  thread->kq_wait_obj = object;
  _ksq_scheduler.event_waiters.append(thread);
  return KSQ_ST_OK;
}

KSQ_status set_mode(_ksq_thread* thread, u64 mode) {
  if (mode == 0 || mode > kMaxThreadMode) return KSQ_ST_INVALID;
  thread->mode = static_cast<u8>(mode);
  return KSQ_ST_OK;
}

u64 to_u64(const void* pointer) { return reinterpret_cast<u64>(pointer); }
}  // namespace

KSQ_status KSQ_thread_set_attribute(_ksq_thread* thread, u32 attribute, u64 value) {
  thread = thread_or_current(thread);
  switch (attribute) {
    case KSQ_THREAD_STATE: return set_state(thread, value);
    case KSQ_THREAD_WAIT_OBJECT: return prepare_event_wait(thread, value);
    case KSQ_THREAD_MODE: return set_mode(thread, value);
    default: return KSQ_ST_INVALID;
  }
}

KSQ_status KSQ_thread_get_attribute(_ksq_thread* thread, u32 attribute, u64* value) {
  thread = thread_or_current(thread);
  switch (attribute) {
    case KSQ_THREAD_IDENTITY: *value = to_u64(thread); break;
    case KSQ_THREAD_STACK_BASE: *value = thread->stack_base; break;
    case KSQ_THREAD_STACK_SIZE: *value = thread->stack_size; break;
    case KSQ_THREAD_STACK_USED:
      *value = _ksq_stack_unused_bytes(thread->stack_base, thread->stack_size);
      break;
    case KSQ_THREAD_BASE_PRIORITY: *value = thread->base_priority; break;
    case KSQ_THREAD_PRIORITY: *value = thread->priority; break;
    case KSQ_THREAD_STATE: *value = thread->kq_state; break;
    case KSQ_THREAD_WAIT_OBJECT: *value = thread->kq_wait_obj; break;
    case KSQ_THREAD_NAME: *value = to_u64(thread->name); break;
    default: return KSQ_ST_INVALID;
  }
  return KSQ_ST_OK;
}
