#include "kernel/scheduler/spinlock.h"

#include <gtest/gtest.h>

#include "kernel/native/interrupts.h"

namespace {
TEST(Spinlock, MasksInterruptsUntilItIsReleased) {
  _ksq_spinlock lock, other;
  const KSQ_status token = _ksq_spinlock_lock(&lock);
  EXPECT_EQ(token, KSQ_ST_OK);
  for (_ksq_spinlock* const inner : {&lock, &other}) {
    const SpinlockGuard guard(*inner);
  }
  EXPECT_FALSE(native_interrupts_enabled);
  _ksq_spinlock_unlock_token(&lock, token);
  EXPECT_TRUE(native_interrupts_enabled);
}

TEST(Spinlock, KeepsInterruptsMaskedIfTheyWereBefore) {
  _ksq_spinlock lock;
  native_interrupts_enabled = false;
  EXPECT_EQ(_ksq_spinlock_lock(&lock), KSQ_ST_ALREADY_OWNED);
  _ksq_spinlock_unlock(&lock);
  EXPECT_FALSE(native_interrupts_enabled);
  native_interrupts_enabled = true;
  EXPECT_EQ(_ksq_spinlock_lock(&lock), KSQ_ST_OK);
  _ksq_spinlock_unlock(&lock);
  EXPECT_TRUE(native_interrupts_enabled);
}
}  // namespace
