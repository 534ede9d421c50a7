#include "kernel/threads/semaphore.h"

#include "kernel/assert.h"
#include "kernel/scheduler/semaphore_waiters.h"
#include "kernel/threads/nub_manager.h"
#include "kernel/threads/semaphore_registry.h"
#include "kernel/threads/time_limit.h"

namespace {
// Atomic compare-and-swap. Returns false and updates `expected` if the semaphore has a different value.
bool compare_exchange(_ksq_semaphore* semaphore, u64& expected, u64 value) {
  return __atomic_compare_exchange_n(&semaphore->value, &expected, value, false, __ATOMIC_ACQ_REL,
                                     __ATOMIC_ACQUIRE);
}

bool take(_ksq_semaphore* semaphore) {
  u64 expected = kSemaphoreSignalled;
  return compare_exchange(semaphore, expected, kSemaphoreEmpty);
}

// Takes the first signalled semaphore. Returns its index in the list, or the list's length if none is signalled.
u32 take_first_signalled(_ksq_semaphore* const* list) {
  u32 index = 0;
  while (list[index] && !take(list[index])) ++index;
  return index;
}

// Waits with the thread's own nub on the first semaphore in the list, and with `nubs` on the others.
KSQ_status _ksq_semaphore_wait_list(_ksq_semaphore** signalled, _ksq_semaphore* const* list,
                                    _ksq_semaphore_nub* nubs, const UnmeasuredInterruptGuard& guard) {
  _ksq_thread* const self =
      block_current_thread(KSQ_THRSTATE_SEMAPHORE_WAIT, reinterpret_cast<u64>(list[0]), guard);
  self->nub.next_of_thread = nubs;
  for (_ksq_semaphore_nub* nub = &self->nub; nub; nub = nub->next_of_thread) {
    nub->thread = self;
    nub->semaphore = *list++;
    _ksq_semaphore_waiter_insert(nub);
  }
  self->wait_status = KSQ_ST_OK;
  wait_until_scheduled(self);
  self->nub.next_of_thread = nullptr;
  *signalled = self->nub.semaphore;
  return self->wait_status;
}

// The slow paths are out of line, so that the fast paths need no stack frame.
[[gnu::noinline]] KSQ_status signal_waiters(_ksq_semaphore* semaphore, u64 value) {
  // In interrupt handlers, and wherever interrupts are masked, the semaphore cannot have changed since `value` was
  // read.
  if (!KSQ_are_interrupts_enabled()) {
    wake_top_waiter(semaphore, reinterpret_cast<_ksq_semaphore_nub*>(value), InterruptsAlreadyMasked());
    return KSQ_ST_OK;
  }
  const UnmeasuredInterruptGuard guard;
  return signal(semaphore, guard);
}

[[gnu::noinline]] KSQ_status wait_for_signal(_ksq_semaphore* semaphore) {
  const UnmeasuredInterruptGuard guard;
  return wait(semaphore, guard);
}
}  // namespace

KSQ_status KSQ_semaphore_signal(_ksq_semaphore* semaphore) {
  u64 value = kSemaphoreEmpty;
  if (compare_exchange(semaphore, value, kSemaphoreSignalled) || value == kSemaphoreSignalled)
    return KSQ_ST_NOTHING_TO_DO;
  return signal_waiters(semaphore, value);
}

KSQ_status KSQ_semaphore_wait(_ksq_semaphore* semaphore) {
  return take(semaphore) ? KSQ_ST_OK : wait_for_signal(semaphore);
}

KSQ_status KSQ_semaphore_wait_timeout(_ksq_semaphore* semaphore, s64 duration) {
  if (duration < 0) return KSQ_ST_INVALID;
  if (take(semaphore)) return KSQ_ST_OK;
  if (duration == 0) return KSQ_ST_TIMED_OUT;
  const TimeLimit limit(static_cast<u64>(duration));
  const UnmeasuredInterruptGuard guard;
  return limit.has_expired() ? KSQ_ST_TIMED_OUT : wait(semaphore, guard);
}

KSQ_status KSQ_semaphore_wait_multiple(_ksq_semaphore** signalled, _ksq_semaphore* const* list) {
  if (!*list) return KSQ_ST_INVALID;
  const u32 length = take_first_signalled(list);
  *signalled = list[length];
  if (*signalled) return KSQ_ST_OK;

  _ksq_semaphore_nub* nubs;
  if (const KSQ_status status = _ksq_nubs_allocate(length - 1, &nubs); status != KSQ_ST_OK) return status;

  KSQ_status status = KSQ_ST_OK;
  {
    const UnmeasuredInterruptGuard guard;
    *signalled = list[take_first_signalled(list)];
    if (!*signalled) status = _ksq_semaphore_wait_list(signalled, list, nubs, guard);
  }
  _ksq_nubs_release(nubs);
  return status;
}

KSQ_status KSQ_semaphore_try(_ksq_semaphore* semaphore) { return take(semaphore) ? KSQ_ST_OK : KSQ_ST_BUSY; }

KSQ_status KSQ_semaphore_status(const _ksq_semaphore* semaphore) {
  switch (semaphore->value) {
    case kSemaphoreEmpty: return KSQ_ST_NOTHING_TO_DO;
    case kSemaphoreSignalled: return KSQ_ST_SIGNALLED;
    default: return KSQ_ST_HAS_WAITERS;
  }
}

KSQ_status KSQ_semaphore_init(_ksq_semaphore* semaphore) {
  semaphore->value = kSemaphoreEmpty;
  if constexpr (kDebug) return _ksq_semaphore_register(semaphore);
  return KSQ_ST_OK;
}

KSQ_status _ksq_semaphore_destroy(_ksq_semaphore* semaphore) {
  KSQ_ASSERT(!top_waiter(semaphore), "0 == _ksq_semaphore_value_get_waiter(value)");
  semaphore->value = kSemaphoreEmpty;
  if constexpr (kDebug) return _ksq_semaphore_unregister(semaphore);
  return KSQ_ST_OK;
}
