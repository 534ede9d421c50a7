#include "tests/sense/network.h"

#include <gtest/gtest.h>

#include "tests/machine.h"

TEST(HeartRateNetwork, ComputesCorrectResultsWithinAMillisecond) {
  ProbedMachine machine("tests/sense/network");
  machine.load();
  machine.run();
  ASSERT_TRUE(machine.run_until(kSumOfShares));
  EXPECT_EQ(machine.reported(kWrongSums), std::vector<u64>{0});
  EXPECT_NEAR(static_cast<double>(machine.reported(kSumOfShares).front()), 1e6, 10);
  soc::Time begin = 0, end = 0;
  for (const auto& word : machine.chip.probe.words) {
    if (word.offset == kRunStarts) begin = word.time;
    if (word.offset == kRunEnd) end = word.time;
  }
  EXPECT_LT(end - begin, 900'000);  // in nanoseconds; each instruction takes one
}
