// Kernel locks: mutual exclusion between threads, with priority inheritance. Not recursive: the owner who locks
// again gets KSQ_ST_ALREADY_OWNED and must skip the matching unlock, as LockGuard does.
#pragma once
#include "kernel/status.h"

struct _ksq_thread;

struct _ksq_lock {
  // The owner's record, or less than 4 while free. Bit 0: threads are waiting. Bit 1: an unlock frees the lock
  // instead of handing it to a waiter.
  u64 word = 0;
};

void KSQ_lock_init(_ksq_lock* lock);
KSQ_status KSQ_lock_lock(_ksq_lock* lock);
KSQ_status KSQ_lock_try(_ksq_lock* lock);
KSQ_status KSQ_lock_unlock(_ksq_lock* lock);
void _ksq_lock_unlock_token(_ksq_lock* lock, KSQ_status token);
void _ksq_lock_destroy(_ksq_lock* lock);
_ksq_thread* KSQ_lock_owner(const _ksq_lock* lock);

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
