// Kernel locks: mutual exclusion between threads, with priority inheritance. Not recursive: the owner who locks
// again gets KSQ_ST_ALREADY_OWNED and must skip the matching unlock, as LockGuard does.
#pragma once
#include "kernel/status.h"

struct _ksq_thread;

struct _ksq_lock {
  static constexpr u64 kContended = 1;   // threads are waiting
  static constexpr u64 kNoHandOver = 2;  // an unlock frees the lock instead of handing it to a waiter
  static constexpr u64 kFlags = 3;

  u64 word = 0;  // the owner's record, 0 while free; and the flags

  // If the word has the expected value. Otherwise `expected` becomes what it really is.
  bool exchange(u64& expected, u64 by) {
    return __atomic_compare_exchange_n(&word, &expected, by, false, __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE);
  }
};

void KSQ_lock_init(_ksq_lock* lock);
KSQ_status KSQ_lock_lock(_ksq_lock* lock);
KSQ_status KSQ_lock_try(_ksq_lock* lock);
KSQ_status KSQ_lock_unlock(_ksq_lock* lock);
void _ksq_lock_unlock_token(_ksq_lock* lock, KSQ_status token);
void _ksq_lock_destroy(_ksq_lock* lock);
inline _ksq_thread* KSQ_lock_owner(const _ksq_lock* lock) {
  return reinterpret_cast<_ksq_thread*>(lock->word & ~_ksq_lock::kFlags);
}

class LockGuard {
 public:
  explicit LockGuard(_ksq_lock& lock) : lock_(lock) {
    do token_ = KSQ_lock_lock(&lock);
    while (KSQ_ST_IS_ERROR(token_));  // somebody has ended the wait
  }
  ~LockGuard() { _ksq_lock_unlock_token(&lock_, token_); }
  LockGuard(const LockGuard&) = delete;

 private:
  _ksq_lock& lock_;
  KSQ_status token_;
};
