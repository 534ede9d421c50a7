// Kernel locks and priority inheritance.
#include <algorithm>

#include "kernel/assert.h"
#include "kernel/scheduler/lock.h"
#include "kernel/scheduler/semaphore_waiters.h"

namespace {
const _ksq_lock* awaited_lock(const _ksq_thread& thread) {
  return reinterpret_cast<const _ksq_lock*>(thread.kq_wait_obj);
}

// Returns the thread's priority. The owner of a lock inherits the highest priority of the lock's waiters; otherwise,
// threads with priorities between the owner's and a waiter's could delay the waiter.
u8 priority_of(const _ksq_thread* thread) {
  u8 priority = thread->base_priority;
  for (const _ksq_thread& waiter : _ksq_scheduler.lock_waiters)
    if (KSQ_lock_owner(awaited_lock(waiter)) == thread) priority = std::max(priority, waiter.priority);
  return priority;
}

void update_owner_priority(const _ksq_thread& waiter) {
  if (_ksq_thread* const owner = KSQ_lock_owner(awaited_lock(waiter))) update_priority(owner);
}

struct TopWaiter {
  explicit TopWaiter(const _ksq_lock* lock) {
    for (_ksq_thread& waiter : _ksq_scheduler.lock_waiters) {
      if (awaited_lock(waiter) != lock) continue;
      has_others = thread != nullptr;
      if (!thread || waiter.priority > thread->priority) thread = &waiter;
    }
  }
  _ksq_thread* thread = nullptr;
  bool has_others = false;
};

[[gnu::noinline]] KSQ_status wait_for_lock(_ksq_lock* lock, _ksq_thread* self) {
  const UnmeasuredInterruptGuard guard;
  while (_ksq_thread* const owner = KSQ_lock_owner(lock)) {
    if (owner == self) return KSQ_ST_OK;  // the previous owner handed it over
    lock->word |= _ksq_lock::kContendedFlag;
    block_current_thread(KSQ_THRSTATE_LOCK_WAIT, address_of(lock), guard);
    _ksq_scheduler.lock_waiters.append(self);
    update_priority(owner);
    self->wait_status = KSQ_ST_OK;
    wait_until_scheduled(self);
    if (self->wait_status != KSQ_ST_OK) return self->wait_status;
  }
  lock->word |= address_of(self);
  return KSQ_ST_OK;
}

[[noreturn, gnu::cold, gnu::noinline]] void abort_on_invalid_lock(_ksq_lock* lock) {
  KSQ_ASSERT(false, "KSQ_arch_in_thread_context()");
  KSQ_abort("ThLock:%p", static_cast<void*>(lock));
}

[[gnu::noinline]] KSQ_status release(_ksq_lock* lock, _ksq_thread* self) {
  const UnmeasuredInterruptGuard guard;
  if (KSQ_lock_owner(lock) != self) return KSQ_ST_BUSY;
  lock->word &= _ksq_lock::kNoHandOverFlag;
  const TopWaiter next(lock);
  if (!next.thread) return KSQ_ST_OK;
  if (next.has_others) lock->word |= _ksq_lock::kContendedFlag;
  if (!(lock->word & _ksq_lock::kNoHandOverFlag)) lock->word |= address_of(next.thread);
  List<_ksq_thread, RunList>::remove(next.thread);
  _ksq_thread_unblock(next.thread);
  update_priority(self);
  reschedule(guard);
  return KSQ_ST_OK;
}
}  // namespace

void stop_waiting_for_lock(_ksq_thread* waiter) {
  List<_ksq_thread, RunList>::remove(waiter);
  update_owner_priority(*waiter);
}

void update_priority(_ksq_thread* thread) {
  const u8 priority = priority_of(thread);
  if (priority == thread->priority) return;
  if (thread->kq_state == KSQ_THRSTATE_RUNNABLE) {
    _ksq_scheduler.runnable.remove(thread);
    thread->priority = priority;
    _ksq_scheduler.runnable.add(thread);
    return;
  }
  thread->priority = priority;
  if (thread->kq_state == KSQ_THRSTATE_SEMAPHORE_WAIT) _ksq_semaphore_reprioritize_waiter(thread);
}

void _ksq_thread_set_base_priority(_ksq_thread* thread, u32 priority) {
  const UnmeasuredInterruptGuard guard;
  set_base_priority(thread ? thread : _ksq_current_threads[0], priority, guard);
}

void set_base_priority(_ksq_thread* thread, u32 priority, const UnmeasuredInterruptGuard& guard) {
  thread->base_priority = static_cast<u8>(std::min(priority, RunQueues::kPriorityCount - 1));
  update_priority(thread);
  if (thread->kq_state == KSQ_THRSTATE_LOCK_WAIT) update_owner_priority(*thread);
  reschedule(guard);
}

void KSQ_lock_init(_ksq_lock* lock) { lock->word = 0; }

KSQ_status KSQ_lock_lock(_ksq_lock* lock) {
  if (!KSQ_arch_in_thread_context()) [[unlikely]]
    abort_on_invalid_lock(lock);
  const KSQ_status status = KSQ_lock_try(lock);
  if (status != KSQ_ST_BUSY) [[likely]]
    return status;
  return wait_for_lock(lock, _ksq_current_threads[0]);
}

KSQ_status KSQ_lock_try(_ksq_lock* lock) {
  const u64 self = address_of(_ksq_current_threads[0]);
  u64 word = 0;
  while (!lock->compare_exchange(word, word | self)) {
    if ((word & ~_ksq_lock::kFlagMask) == self) return KSQ_ST_ALREADY_OWNED;
    if (word > _ksq_lock::kFlagMask) return KSQ_ST_BUSY;
  }
  return KSQ_ST_OK;
}

KSQ_status KSQ_lock_unlock(_ksq_lock* lock) {
  _ksq_thread* const self = _ksq_current_threads[0];
  u64 word = address_of(self);
  if (lock->compare_exchange(word, 0)) [[likely]]
    return KSQ_ST_OK;
  return release(lock, self);
}

void _ksq_lock_unlock_token(_ksq_lock* lock, KSQ_status token) {
  if (token == KSQ_ST_OK) ignore(KSQ_lock_unlock(lock));
}

void _ksq_lock_destroy(_ksq_lock* lock) {
  KSQ_ASSERT(lock->word == 0 || lock->word == _ksq_lock::kNoHandOverFlag,
             "*lock == _KSQ_LOCK_NOT_HELD_UNCONTENDED(*lock)");
  lock->word = ~u64{0};
}
