#include "hub/framework/run_loops/run_loop.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "kernel/native/processor.h"

namespace {
struct RunLoops : testing::Test {
  static void SetUpTestSuite() {
    native_start_threads();
    lower.init("lower", nullptr, 256, kTestThreadPriority - 1);
    upper.init("upper", nullptr, 256, kTestThreadPriority - 1);
  }
  static inline RunLoop lower, upper;
};

// Tasks of all kinds arrive while a command waits for another run loop.
TEST_F(RunLoops, DeferCommandsWhileWaitingForAnotherRunLoop) {
  static std::string ran;
  struct Note : RunLoopTask {
    std::string what;
  };
  static const auto note = [](RunLoopTask::Kind kind, std::string what) {
    const auto take = [](RunLoopTask& task) {
      ran += static_cast<Note&>(task).what;
      delete &static_cast<Note&>(task);
    };
    upper.run(static_cast<RunLoopTask&>(*new Note{{take, kind}, std::move(what)}));
  };
  static RunLoopTask first{[](RunLoopTask&) {
                             ran += "first ";
                             lower.call([] {
                               note(RunLoopTask::command, "second ");
                               note(RunLoopTask::event, "event ");
                               upper.call([] { ran += "question "; });
                             });
                             ran += "end ";
                           },
                           RunLoopTask::command};
  upper.run(first);
  KSQ_scheduler_pause(5000);
  EXPECT_EQ(ran, "first event question end second ");
}

// Each event waits in the middle of its action. Nested events would overflow any stack.
TEST_F(RunLoops, DoNotNestEvents) {
  static int depth = 0, deepest = 0, ended = 0;
  static const auto wait = [] {
    deepest = std::max(deepest, ++depth);
    lower.call([] { KSQ_scheduler_pause(100); });
    --depth;
    ++ended;
  };
  static RunLoopEventSource source{};
  source.init([](void*) { return wait(), 0u; }, nullptr);
  upper.addEventSource(source);
  for (int i = 0; i < 20; ++i) {
    upper.run(+wait);
    source.signal();
    KSQ_scheduler_pause(20);
  }
  KSQ_scheduler_pause(20'000);
  EXPECT_GE(ended, 21);
  EXPECT_LE(deepest, 2);  // nested calls of `wait`: at most one by a task and one by the event source
}

TEST_F(RunLoops, CanCallEachOtherInACycle) {
  static int answer = 0;
  upper.call([] { lower.call([] { upper.call([] { lower.call([] { answer = 4; }); }); }); });
  EXPECT_EQ(answer, 4);
}
}  // namespace
