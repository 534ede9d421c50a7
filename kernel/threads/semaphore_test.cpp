#include "kernel/threads/semaphore.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/native/clock.h"
#include "kernel/native/processor.h"
#include "kernel/native/stopped.h"
#include "kernel/native/timers.h"

namespace {
constexpr u64 kTicksPerMicrosecond = 24;

class Semaphore : public testing::Test {
 protected:
  static void SetUpTestSuite() { native_start_threads(); }
  void TearDown() override { EXPECT_FALSE(native_is_timer_pending()); }

  _ksq_semaphore a_, b_, c_;
  std::vector<u32> woken_;
};

TEST_F(Semaphore, StoresAtMostOneSignalForTheNextWait) {
  EXPECT_EQ(KSQ_semaphore_status(&a_), KSQ_ST_NOTHING_TO_DO);
  EXPECT_EQ(KSQ_semaphore_try(&a_), KSQ_ST_BUSY);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(KSQ_semaphore_signal(&a_), KSQ_ST_NOTHING_TO_DO);
  EXPECT_EQ(KSQ_semaphore_status(&a_), KSQ_ST_SIGNALLED);
  EXPECT_EQ(KSQ_semaphore_wait(&a_), KSQ_ST_OK);
  EXPECT_EQ(KSQ_semaphore_try(&a_), KSQ_ST_BUSY);
  EXPECT_EQ(KSQ_semaphore_wait_timeout(&a_, 0), KSQ_ST_TIMED_OUT);
  EXPECT_EQ(KSQ_semaphore_wait_timeout(&a_, -1), KSQ_ST_INVALID);
}

TEST_F(Semaphore, TimeoutKeepsOtherWaitersInOrder) {
  for (const u32 priority : {10, 30, 20})
    native_start_thread(priority, [this, priority] {
      EXPECT_EQ(KSQ_semaphore_wait(&a_), KSQ_ST_OK);
      woken_.push_back(priority);
    });
  const u64 begin = native_ticks;
  native_start_thread(25, [&] {
    EXPECT_EQ(KSQ_semaphore_wait_timeout(&a_, 700), KSQ_ST_TIMED_OUT);
    EXPECT_EQ(native_ticks - begin, 700 * kTicksPerMicrosecond);
    woken_.push_back(25);
  });
  KSQ_scheduler_pause(1000);
  EXPECT_EQ(KSQ_semaphore_status(&a_), KSQ_ST_HAS_WAITERS);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(KSQ_semaphore_signal(&a_), KSQ_ST_OK);
  EXPECT_EQ(woken_, (std::vector<u32>{25, 30, 20, 10}));
}

TEST_F(Semaphore, WaitSucceedsIfSignalledJustBeforeItsTimeout) {
  native_start_thread(20, [this] { EXPECT_EQ(KSQ_semaphore_wait_timeout(&a_, 700), KSQ_ST_OK); });
  KSQ_scheduler_pause(699);
  EXPECT_EQ(KSQ_semaphore_signal(&a_), KSQ_ST_OK);
  KSQ_scheduler_pause(10);
}

TEST_F(Semaphore, ThreadCanWaitForSeveralSemaphoresAtOnce) {
  _ksq_semaphore* const list[] = {&a_, &b_, &c_, nullptr};
  _ksq_semaphore* signalled = nullptr;
  const auto wait = [&] {
    EXPECT_EQ(KSQ_semaphore_wait_multiple(&signalled, list), KSQ_ST_OK);
    woken_.push_back(20);
  };
  ignore(KSQ_semaphore_signal(&c_));
  ignore(KSQ_semaphore_signal(&b_));
  for (_ksq_semaphore* const first : {&b_, &c_}) {
    wait();
    EXPECT_EQ(signalled, first);
  }

  // One thread waits on all three semaphores, and two others only on `semaphore`, which is then signalled.
  for (_ksq_semaphore* const semaphore : list) {
    if (!semaphore) break;
    woken_.clear();
    for (const u32 priority : {10, 30})
      native_start_thread(priority, [&, priority] {
        EXPECT_EQ(KSQ_semaphore_wait(semaphore), KSQ_ST_OK);
        woken_.push_back(priority);
      });
    native_start_thread(20, wait);
    EXPECT_EQ(KSQ_semaphore_signal(semaphore), KSQ_ST_OK);
    EXPECT_EQ(KSQ_semaphore_signal(semaphore), KSQ_ST_OK);
    EXPECT_EQ(signalled, semaphore);
    for (_ksq_semaphore* const other : {&a_, &b_, &c_})
      EXPECT_EQ(KSQ_semaphore_status(other), other == semaphore ? KSQ_ST_HAS_WAITERS : KSQ_ST_NOTHING_TO_DO);
    EXPECT_EQ(KSQ_semaphore_signal(semaphore), KSQ_ST_OK);
    EXPECT_EQ(woken_, (std::vector<u32>{30, 20, 10}));
  }
}

TEST_F(Semaphore, ThreadCanWaitForThirtySemaphoresAtOnce) {
  for (const u32 count : {1, 12, 30, 2}) {
    std::vector<_ksq_semaphore> semaphores(count);
    std::vector<_ksq_semaphore*> list;
    for (_ksq_semaphore& semaphore : semaphores) list.push_back(&semaphore);
    list.push_back(nullptr);
    _ksq_semaphore* signalled = nullptr;
    native_start_thread(20,
                        [&] { EXPECT_EQ(KSQ_semaphore_wait_multiple(&signalled, list.data()), KSQ_ST_OK); });
    EXPECT_EQ(KSQ_semaphore_signal(&semaphores.back()), KSQ_ST_OK);
    EXPECT_EQ(signalled, &semaphores.back());
  }
}

TEST_F(Semaphore, ResumingAWaiterAbortsItsWait) {
  _ksq_thread* waiter = nullptr;
  native_start_thread(20, [&] {
    waiter = _ksq_current_threads[0];
    EXPECT_EQ(KSQ_semaphore_wait(&a_), KSQ_ST_WAIT_ABORTED);
    woken_.push_back(20);
  });
  EXPECT_EQ(KSQ_thread_set_attribute(waiter, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED), KSQ_ST_BAD_STATE);
  EXPECT_EQ(KSQ_thread_set_attribute(waiter, KSQ_THREAD_STATE, KSQ_THRSTATE_RUNNABLE), KSQ_ST_OK);
  EXPECT_EQ(woken_.size(), 1u);
  EXPECT_EQ(KSQ_semaphore_status(&a_), KSQ_ST_NOTHING_TO_DO);
}

TEST_F(Semaphore, StopsTheImageIfDestroyedWhileAThreadWaits) {
  ASSERT_EQ(KSQ_semaphore_init(&a_), KSQ_ST_OK);
  EXPECT_THROW(ignore(KSQ_semaphore_init(&a_)), Stopped);
  native_start_thread(20, [this] { EXPECT_EQ(KSQ_semaphore_wait(&a_), KSQ_ST_OK); });
  EXPECT_THROW(ignore(_ksq_semaphore_destroy(&a_)), Stopped);
  EXPECT_EQ(KSQ_semaphore_signal(&a_), KSQ_ST_OK);
  EXPECT_EQ(_ksq_semaphore_destroy(&a_), KSQ_ST_OK);
  EXPECT_EQ(_ksq_semaphore_destroy(&a_), KSQ_ST_NOT_FOUND);
}
}  // namespace
