// Kernel locks for tests with a single thread: a taken lock belongs to the caller.
#include "kernel/scheduler/lock.h"

namespace {
constexpr u64 kUnlocked = 0, kLocked = 8;
}

void KSQ_lock_init(_ksq_lock* lock) { lock->word = kUnlocked; }
KSQ_status KSQ_lock_lock(_ksq_lock* lock) {
  if (lock->word == kLocked) return KSQ_ST_ALREADY_OWNED;
  lock->word = kLocked;
  return KSQ_ST_OK;
}
KSQ_status KSQ_lock_try(_ksq_lock* lock) { return KSQ_lock_lock(lock); }
KSQ_status KSQ_lock_unlock(_ksq_lock* lock) {
  if (lock->word != kLocked) return KSQ_ST_INVALID;
  lock->word = kUnlocked;
  return KSQ_ST_OK;
}
void _ksq_lock_unlock_token(_ksq_lock* lock, KSQ_status token) {
  if (token == KSQ_ST_OK) ignore(KSQ_lock_unlock(lock));
}
void _ksq_lock_destroy(_ksq_lock* lock) { lock->word = kUnlocked; }
