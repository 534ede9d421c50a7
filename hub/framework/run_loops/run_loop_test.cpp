// needs: kernel/threads
#include "hub/framework/run_loops/run_loop.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/native/processor.h"
#include "kernel/native/stopped.h"

namespace {
struct RunLoops : testing::Test {
  static void SetUpTestSuite() {
    native_start_threads();
    lower.init("lower", nullptr, 256, kTestPriority - 1);
    upper.init("upper", nullptr, 256, kTestPriority - 1);
  }
  static inline RunLoop lower, upper;
};

TEST_F(RunLoops, BeginNothingElseWhileTheyWait) {
  static std::string events;
  upper.run([] {
    events += "first ";
    upper.run([] { events += "at once "; });
    lower.call([] {
      upper.run([] { events += "second "; });
      KSQ_scheduler_pause(1000);
      events += "lower ";
    });
    events += "end ";
  });
  KSQ_scheduler_pause(5000);
  EXPECT_EQ(events, "first at once lower end second ");
}

// Though they never meet.
TEST_F(RunLoops, ThatCallEachOtherAreFoundOut) {
  static std::string found;
  upper.call([] { lower.call([] {}); });
  lower.call([] {
    try {
      upper.call([] {});
    } catch (const Stopped& stopped) {
      found = stopped.what();
    }
  });
  EXPECT_NE(found.find("lower and upper wait for each other"), std::string::npos) << found;
}
}  // namespace
