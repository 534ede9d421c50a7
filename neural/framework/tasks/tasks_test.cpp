// Tests the pools of kernel objects and the tasks with the kernel's real threads.
#include <gtest/gtest.h>

#include "neural/framework/tasks/native/test_tasks.h"

namespace {
using Tasks = TaskTest;

TEST_F(Tasks, PoolsCountObjectsInUse) {
  CMailboxPool pool("pool", nullptr, 3);
  OSMAILBOX* taken[4];
  for (auto& mailbox : taken) mailbox = pool.Acquire();
  EXPECT_EQ(taken[3], nullptr);
  EXPECT_EQ(pool.Available(), 0u);
  EXPECT_EQ(pool.Return(taken[1]), 0);
  EXPECT_EQ(taken[1], nullptr);
  EXPECT_EQ(pool.Available(), 1u);
  pool.Return(taken[0]);
  pool.Return(taken[2]);
}

TEST_F(Tasks, ReturnedSemaphoresAreReset) {
  CSemaphorePool pool("pool", nullptr, 1);
  _ksq_semaphore* semaphore = pool.Acquire();
  ignore(KSQ_semaphore_signal(semaphore));
  pool.Return(semaphore);
  semaphore = pool.Acquire();
  EXPECT_EQ(KSQ_semaphore_try(semaphore), KSQ_ST_BUSY);
  pool.Return(semaphore);
}

TEST_F(Tasks, MutexIsRecursive) {
  _zqm_mutex mutex;
  int order = 0;
  {
    const CScopedLock outer(&mutex);
    { const CScopedLock inner(&mutex); }
    native_start_thread(20, [&] {
      zqm_mutex_give(&mutex);  // has no effect: the thread is not the owner
      const CScopedLock other(&mutex);
      order = 2;
    });
    EXPECT_EQ(order, 0);
    order = 1;
  }
  EXPECT_EQ(order, 2);
}

TEST_F(Tasks, SpawnSucceedsEvenIfTheTaskEndsAtOnce) {
  static bool has_run = false;
  const auto body = [] {
    has_run = true;
    CTaskPool::instance->Terminate(nullptr);
  };
  EXPECT_TRUE(CTaskPool::instance->Spawn("short", kAboveTest, 4096, body, nullptr, true));
  EXPECT_TRUE(has_run);
}
}  // namespace
