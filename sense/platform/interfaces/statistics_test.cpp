#include "sense/platform/interfaces/statistics.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "sense/platform/host_control.h"

constinit const u32 kManagementCountersIndex = 6;

namespace {
using Bytes = std::vector<u8>;

TEST(Statistics, ClearingWatchdogTotalsPreservesEachWatchdogsCounter) {
  std::array<u8, 8> watchdogs;
  std::array<u8, 64> of_each;
  std::array<u8, 12> management;
  std::array<u8, 20> coprocessor;
  watchdogs.fill(1), of_each.fill(2), management.fill(3), coprocessor.fill(4);
  comm_counters_set_region(kWatchdogCounters, watchdogs);
  comm_counters_set_region(kWatchdogExpiries, of_each);
  comm_counters_set_region(kManagementCounters, management);
  comm_counters_set_region(kCoprocessorCounters, coprocessor);

  Bytes block(831, 9);
  ASSERT_EQ(comm_counters_read(block), 100u);
  EXPECT_EQ(
      Bytes(block.begin() + 70, block.begin() + 101),
      (Bytes{0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 9}));
  comm_counters_clear();
  EXPECT_EQ(watchdogs[7] + coprocessor[19], 0);
  EXPECT_EQ(of_each[0], 2) << "these are read elsewhere";
  EXPECT_EQ(management[0], 3);

  std::array<u8, 24> last;
  EXPECT_EQ(comm_stats_read(kComm, 140, last), 24u);
  EXPECT_EQ(last, (std::array<u8, 24>{2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3}));
  comm_stats_clear(kComm);
  EXPECT_EQ(of_each[0] + management[0], 0);
}
}  // namespace
