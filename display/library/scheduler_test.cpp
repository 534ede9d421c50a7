#include "display/library/scheduler.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
struct SchedulerTest : testing::Test {
  SchedulerTest() { native_start_threads(); }

  NativeChip chip;
  std::vector<u32> done;
};

TEST_F(SchedulerTest, RunsActionsInOrderOnTheWorker) {
  const auto worker = UPAsynchronousScheduler::create("worker", 4096, 5);
  for (u32 i = 0; i < 3; ++i)
    EXPECT_EQ(worker->startThreadWithAction([this, i] { done.push_back(i); }), GXV_OK);
  EXPECT_TRUE(done.empty());
  EXPECT_EQ(worker->startThreadWithActionSync([this] { done.push_back(3); }), GXV_OK);
  EXPECT_EQ(done, (std::vector<u32>{0, 1, 2, 3}));
}

TEST_F(SchedulerTest, RefusesActionsWhenAllEntriesAreInUse) {
  const auto worker = UPAsynchronousScheduler::create("worker", 4096, 5);
  u32 runs = 0;
  const auto action = [&runs] { ++runs; };
  for (int round = 0; round < 2; ++round) {
    runs = 0;
    for (u32 i = 0; i < UPAsynchronousScheduler::kMaxActions; ++i)
      EXPECT_EQ(worker->startThreadWithAction(action), GXV_OK);
    EXPECT_EQ(worker->startThreadWithAction(action), GXV_NO_RESOURCES);
    while (worker->startThreadWithActionSync([] {}) != GXV_OK) KSQ_thread_yield();
    EXPECT_EQ(runs, UPAsynchronousScheduler::kMaxActions);
  }
}

TEST_F(SchedulerTest, ReleasesCapturedObjectsAfterRunningTheAction) {
  const auto worker = UPAsynchronousScheduler::create("worker", 4096, 5);
  const auto object = std::make_shared<u32>(7);
  EXPECT_EQ(worker->startThreadWithAction([this, object] { done.push_back(*object); }), GXV_OK);
  EXPECT_EQ(object.use_count(), 2);
  EXPECT_EQ(worker->startThreadWithActionSync([] {}), GXV_OK);
  EXPECT_EQ(done, std::vector<u32>{7});
  EXPECT_EQ(object.use_count(), 1);
}
}  // namespace
