#include "hub/ranging/jobs/block_monitor.h"

#include <gtest/gtest.h>

#include <vector>

#include "hub/framework/logging/packed_log.h"

LogCoalescer* HMX_log_coalescer() { return nullptr; }
KSQ_status _ksq_os_log_write(LogCoalescer*, u8, const char*, const u8*) { return KSQ_ST_OK; }

namespace {
using Monitor = BEVRhuneTovikBlockMonitor;
using AlertReason = Monitor::AlertReason;
using Report = std::pair<int, AlertReason>;

struct BlockMonitor : testing::Test {
  // Adds consecutive blocks with the same number of successes; a block without successes has failed. Returns the
  // reports.
  std::vector<Report> run(int blocks, u8 successes, s16 metric = 5) {
    std::vector<Report> reports;
    for (int i = 0; i < blocks; ++i, ++index)
      if (const auto reason = monitor.add_block({index, !successes, successes, metric}))
        reports.emplace_back(index, *reason);
    return reports;
  }
  u8 health() const { return monitor.statistics().health; }

  Monitor monitor;
  u16 index = 0;
};

TEST_F(BlockMonitor, RatesTheSessionByItsSuccessfulBlocks) {
  monitor.reset({.block_multiplier = 4, .without_success = 600, .since_start = 6000});
  EXPECT_EQ(run(12, 1), std::vector<Report>());
  EXPECT_EQ(run(1, 1), (std::vector<Report>{{12, AlertReason::session_health_changed}})) << "5 s of 384 ms";
  EXPECT_EQ(health(), BlockStatistics::good);
  run(12, 0);
  EXPECT_EQ(health(), BlockStatistics::good) << "13 of 25 are more than half";
  run(1, 0);
  EXPECT_EQ(health(), BlockStatistics::degraded);
  run(46, 0);
  EXPECT_EQ(health(), BlockStatistics::lost) << "a window of 18 s";
  run(11, 3);
  EXPECT_EQ(health(), BlockStatistics::lost);
  run(1, 3);
  EXPECT_EQ(health(), BlockStatistics::degraded) << "12 of 46 are a quarter";
}

TEST_F(BlockMonitor, RepeatsAlertsTheConfiguredNumberOfTimes) {
  monitor.reset({.block_multiplier = 10,  // a block of 0.96 s
                 .without_success = 10,
                 .since_start = 6000,
                 .alert_interval = 5,
                 .alert_repeats = 2});
  run(20, 1);
  std::vector<Report> alerts;
  for (const Report& report : run(40, 0))
    if (report.second != AlertReason::session_health_changed) alerts.push_back(report);
  ASSERT_GE(alerts.size(), 5u);
  alerts.resize(5);
  EXPECT_EQ(alerts, (std::vector<Report>{{29, AlertReason::no_successful_measurement},
                                         {34, AlertReason::no_successful_measurement},
                                         {39, AlertReason::no_successful_measurement},
                                         {42, AlertReason::repeat_limit_reached},
                                         {45, AlertReason::repeat_limit_reached}}));
}

// The radio's 16-bit block index wraps around after 104 minutes.
TEST_F(BlockMonitor, WrapAroundOfTheBlockIndexCausesNoFalseAlert) {
  monitor.reset(
      {.block_multiplier = 1, .without_success = 60, .since_start = 36'000, .alert_interval = 3600});
  EXPECT_EQ(run(65'000, 1).size(), 1u) << "that it is good";
  for (int hour = 0; hour < 5; ++hour) {
    EXPECT_EQ(run(1, 0), std::vector<Report>());
    EXPECT_EQ(run(37'499, 1), std::vector<Report>());
  }
  --index;  // the radio reports a block twice
  EXPECT_EQ(run(1, 1), std::vector<Report>());
  std::vector<Report> alerts;
  for (const Report& report : run(626, 0))
    if (report.second != AlertReason::session_health_changed) alerts.push_back(report);
  EXPECT_EQ(alerts, (std::vector<Report>{{static_cast<u16>(65'000 + 5 * 37'500 + 624),
                                          AlertReason::no_successful_measurement}}));
}

TEST_F(BlockMonitor, ComputesTheStatisticsForTheHost) {
  monitor.reset({.block_multiplier = 1, .without_success = 600, .since_start = 6000});
  run(3, 0);
  EXPECT_EQ(monitor.statistics().first_metric, BlockStatistics::kNoMetric);
  run(1, 4, -7);
  run(1, 12, -3);
  run(10, 2, -20);
  const BlockStatistics& statistics = monitor.statistics();
  EXPECT_EQ(statistics.blocks, 15);
  EXPECT_EQ(statistics.first_good, 3);
  EXPECT_EQ(statistics.first_metric, -7);
  EXPECT_EQ(statistics.best_metric, -3);
  EXPECT_EQ(statistics.most, 2) << "of the last ten";
  std::vector<int> histogram;
  for (u32 i = 0; i < 11; ++i) histogram.push_back(statistics.histogram[i]);
  EXPECT_EQ(histogram, (std::vector<int>{3, 0, 10, 0, 1, 0, 0, 0, 0, 0, 1}));
}
}  // namespace
