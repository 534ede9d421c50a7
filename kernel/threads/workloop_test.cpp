// needs: kernel/threads
#include "kernel/threads/workloop.h"

#include <gtest/gtest.h>

#include "kernel/native/processor.h"

namespace {
TEST(Workloop, Runs) {
  native_start_threads();
  static KSQ_workloop loop;
  ASSERT_EQ(KSQ_workloop_create(&loop, "loop", nullptr, 2048, 20), KSQ_ST_OK);
  static int runs = 0;
  KSQ_event_source source;
  _ksq_event_source_init(&source, [](void*) -> u32 { ++runs; return 0; }, nullptr);
  ASSERT_EQ(_ksq_workloop_add_event_source(&loop, &source), KSQ_ST_OK);
  ASSERT_EQ(_ksq_event_source_signal(&source), KSQ_ST_OK);
  EXPECT_EQ(runs, 1);
  KSQ_scheduler_pause(1000);
  _ksq_workloop_destroy(&loop);
}
}  // namespace
