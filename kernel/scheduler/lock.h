// Kernel locks: mutual exclusion between threads, with priority inheritance. Not recursive: a thread that locks a lock it
// already holds gets KSQ_ST_ALREADY_OWNED and must skip the matching unlock, as LockGuard does.
//
// By design, priorities are not passed on along a chain of locks. If a thread starts to wait for a lock whose owner is itself
// waiting for another lock, only that owner inherits the thread's priority, not the owner of the other lock.
#pragma once
#include "kernel/status.h"

struct _ksq_thread;

struct _ksq_lock {
  static constexpr u64 kContendedFlag = 1;   // threads are waiting
  static constexpr u64 kNoHandOverFlag = 2;  // an unlock frees the lock instead of handing it to a waiter
  static constexpr u64 kFlagMask = 3;

  u64 word = 0;  // address of the owning thread, or 0 if free; plus the flags

  // Atomic compare-and-swap. Returns false and updates `expected` if the word has a different value.
  bool compare_exchange(u64& expected, u64 desired) {
    return __atomic_compare_exchange_n(&word, &expected, desired, false, __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE);
  }
};

void KSQ_lock_init(_ksq_lock* lock);
KSQ_status KSQ_lock_lock(_ksq_lock* lock);
KSQ_status KSQ_lock_try(_ksq_lock* lock);
KSQ_status KSQ_lock_unlock(_ksq_lock* lock);
void _ksq_lock_unlock_token(_ksq_lock* lock, KSQ_status token);
void _ksq_lock_destroy(_ksq_lock* lock);
inline _ksq_thread* KSQ_lock_owner(const _ksq_lock* lock) {
  return reinterpret_cast<_ksq_thread*>(lock->word & ~_ksq_lock::kFlagMask);
}

class LockGuard {
 public:
  explicit LockGuard(_ksq_lock& lock) : lock_(lock) {
    do token_ = KSQ_lock_lock(&lock);
    while (KSQ_ST_IS_ERROR(token_));  // tries again if the wait was aborted
  }
  ~LockGuard() { _ksq_lock_unlock_token(&lock_, token_); }
  LockGuard(const LockGuard&) = delete;

 private:
  _ksq_lock& lock_;
  KSQ_status token_;
};
