#include "tests/sense/drossel.h"

#include <gtest/gtest.h>

#include "tests/machine.h"

TEST(DrosselOnTheCore, FindsTheHeartRateInFewInstructions) {
  ProbedMachine machine("tests/sense/drossel");
  machine.load();
  machine.run();
  ASSERT_TRUE(machine.run_until(kConfidence));
  EXPECT_EQ(machine.reported(kHeartRate), std::vector<u64>{84});
  EXPECT_GT(machine.reported(kConfidence)[0], 200u);
  soc::Time begin = 0, end = 0;
  for (const auto& word : machine.chip.probe.words) {
    if (word.offset == kFramesBegin) begin = word.time;
    if (word.offset == kFramesEnd) end = word.time;
  }
  EXPECT_LT((end - begin) / kDrosselFrames, 2500u) << "instructions a frame";
  RecordProperty("instructions", static_cast<int>((end - begin) / kDrosselFrames));
}
