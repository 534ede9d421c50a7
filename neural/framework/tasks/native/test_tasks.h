// Provides pools and tasks for unit tests, with the kernel's real threads.
#pragma once
// needs: neural/framework/objects neural/framework/tasks
#include <gtest/gtest.h>

#include "kernel/native/processor.h"
#include "neural/framework/tasks/task_pool.h"

u64 KSQ_pulvo_get_ticks(u32, u32) { return 0; }
u64 KSQ_pulvo_get_time(u32, u32) { return 0; }

struct TaskTest : testing::Test {
  // Framework priorities of tasks that run immediately, or only while the test waits.
  static constexpr int kAboveTest = 60, kBelowTest = 120;

  static void SetUpTestSuite() {
    native_start_threads();
    static const KernelObjects objects(nullptr);
    static CTaskPool tasks("TaskPool", nullptr, 128);
  }
};
