// Mutual exclusion with interrupt handlers. On a single core, masking IRQs is sufficient.
#pragma once
#include "kernel/core/interrupts.h"
#include "kernel/status.h"

struct _ksq_spinlock {
  static constexpr u32 kUnlocked = 0xB0BED0FF;
  static constexpr u32 kLockedWithMaskedIrqs = 0xDEADC0DE;  // IRQs were already masked when it was taken
  u32 word = kUnlocked;
};

[[noreturn, gnu::cold]] void _ksq_spinlock_not_held();

inline KSQ_status _ksq_spinlock_lock(_ksq_spinlock* lock) {
  if (KSQ_disable_interrupts()) {
    lock->word = 1;
    return KSQ_ST_OK;
  }
  if (lock->word == _ksq_spinlock::kUnlocked) lock->word = _ksq_spinlock::kLockedWithMaskedIrqs;
  return KSQ_ST_ALREADY_OWNED;
}

inline void _ksq_spinlock_unlock(_ksq_spinlock* lock) {
  const u32 held = lock->word;
  if (held == _ksq_spinlock::kUnlocked) [[unlikely]]
    _ksq_spinlock_not_held();
  lock->word = _ksq_spinlock::kUnlocked;
  if (held != _ksq_spinlock::kLockedWithMaskedIrqs) KSQ_restore_interrupts(held);
}

inline void _ksq_spinlock_unlock_token(_ksq_spinlock* lock, KSQ_status token) {
  if (token == KSQ_ST_OK) _ksq_spinlock_unlock(lock);
}

class SpinlockGuard {
 public:
  explicit SpinlockGuard(_ksq_spinlock& lock) : lock_(lock), token_(_ksq_spinlock_lock(&lock)) {}
  ~SpinlockGuard() { _ksq_spinlock_unlock_token(&lock_, token_); }
  SpinlockGuard(const SpinlockGuard&) = delete;

 private:
  _ksq_spinlock& lock_;
  KSQ_status token_;
};
