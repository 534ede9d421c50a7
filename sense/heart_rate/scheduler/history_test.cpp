#include "sense/heart_rate/scheduler/history.h"

#include <gtest/gtest.h>

#include <cstring>

#include "sense/heart_rate/native/reports.h"
#include "sense/heart_rate/scheduler/scheduler_config.h"

constinit const SchedulerConfig kSchedulerConfig{};

namespace {
constexpr u64 kSecond = 24'000'000;

struct HeartRateHistoryTest : ::testing::Test {
  HeartRateHistoryTest() {
    reports.clear();
    history.channels[0].is_on = 1;
    history.channels[2].is_on = 0;
    history.begin();
  }

  void add(u8 heart_rate, u8 wear_score = 255) {
    result.time += 5 * kSecond;
    result.heart_rate = heart_rate;
    result.wear_score = wear_score;
    history.telurix_channels_step(result);
  }
  // Adds `count` heart rates: every `interval`th one is an excursion, all others are normal.
  void fill(u32 count, u8 normal, u8 excursion, u32 interval) {
    for (u32 i = 0; i < count; ++i) add(i % interval ? normal : excursion);
  }
  static u16 status(const std::vector<u8>& report) {
    u16 status;
    std::memcpy(&status, &report[15], sizeof status);
    return status;
  }

  ArbiterResult result{.kind = 0, .confidence = 200, .valid = 1};
  HeartRateHistory history;
  HeartRateCheckRecord record;
};
}  // namespace

TEST_F(HeartRateHistoryTest, DetectsRepeatedHighRatesOnlyAfterItIsFull) {
  // The history has 120 entries and is evaluated once it is full. The normal rate of 110 is close enough to the
  // threshold of 120 to make excursions to 130 plausible.
  fill(119, 110, 130, 10);
  EXPECT_FALSE(history.has_event(0));
  add(110);
  EXPECT_TRUE(history.has_event(0));
  const HistorySnapshot& snapshot = *history.pop_snapshot(0);
  EXPECT_EQ(snapshot.pattern_count, 12);
  EXPECT_EQ(snapshot.heart_rates[0], 130);
}

TEST_F(HeartRateHistoryTest, IgnoresHighRatesThatAreProbablyErrors) {
  constexpr struct {
    const char* by;
    u8 normal, excursion, wear_score;
  } kCases[] = {
      {"far readings beside them", 90, 130, 255},
      {"beats that are counted twice", 75, 150, 255},
      {"a watch that isn't worn", 110, 130, 100},
  };
  for (const auto& [by, normal, excursion, wear_score] : kCases) {
    history.begin();
    for (u32 i = 0; i < 130; ++i) {
      add(i % 10 ? normal : excursion, wear_score);
      EXPECT_FALSE(history.has_event(0)) << by;
    }
  }
}

TEST_F(HeartRateHistoryTest, ReclassifiesEntriesAfterAThresholdChange) {
  fill(120, 110, 118, 10);
  EXPECT_FALSE(history.has_event(0));
  history.channels[0].threshold = 115;
  add(110);
  EXPECT_TRUE(history.has_event(0));
}

TEST_F(HeartRateHistoryTest, NewlyEnabledChannelUsesTheExistingHistory) {
  fill(120, 42, 35, 10);
  history.enable_channel(2, true);
  add(42);
  EXPECT_TRUE(history.has_event(2));
}

TEST_F(HeartRateHistoryTest, ReportsNormalHeartRatesAtMostEveryTenMinutes) {
  fill(120, 110, 110, 10);
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(status(reports[0]), kTooFewUnusualHeartRates);
  fill(118, 110, 110, 10);
  EXPECT_EQ(reports.size(), 1u);
  fill(3, 110, 110, 10);
  EXPECT_EQ(reports.size(), 2u);
  history.channels[0].alert_mode = 2;
  fill(3, 110, 110, 10);
  EXPECT_EQ(reports.size(), 5u);
}

TEST_F(HeartRateHistoryTest, RepeatsReportsThatTheHostCouldNotReceive) {
  host_has_space = false;
  fill(125, 110, 110, 10);
  host_has_space = true;
  fill(2, 110, 110, 10);
  EXPECT_EQ(reports.size(), 1u);
}

TEST_F(HeartRateHistoryTest, ConfirmsAHighRateOnlyIfTheCheckMeasuresASimilarRate) {
  constexpr struct {
    u8 heart_rate;
    u64 time;
    bool is_confirmed;
    u16 status;
  } kCases[] = {
      {130, 9000, true, 0},
      {114, 9000, false, kNoMatch},
      {100, 9000, false, kOutsideHeartRateBand | kNoMatch},
      {0, 9000, false, kNoHeartRate},
      {0, 0, false, kNoHostVerdict},
  };
  history.channels[0].alert_mode = 2;
  fill(120, 110, 130, 10);
  for (const auto& [heart_rate, time, is_confirmed, expected] : kCases) {
    reports.clear();
    const HeartRateCheckOutcome outcome =
        history.check_confirm(0, {heart_rate, time}, 60 * kSecond, 100, &record);
    EXPECT_EQ(outcome.is_confirmed, is_confirmed) << +heart_rate;
    EXPECT_EQ(outcome.rearm, heart_rate && !is_confirmed ? time + 100 : 0) << +heart_rate;
    EXPECT_EQ(status(reports.back()), expected) << +heart_rate;
    EXPECT_EQ(record.result, is_confirmed ? 1 : 2);
    if (!is_confirmed) continue;
    ASSERT_EQ(reports.size(), 2u);
    u32 marked = 0;
    for (u32 i = 13; i < 28; ++i) marked += static_cast<u32>(__builtin_popcount(reports[0][i]));
    EXPECT_EQ(marked, 4u);
    EXPECT_EQ(reports[0][27], 0x80);  // the oldest of the 120 entries is marked
  }
}

TEST_F(HeartRateHistoryTest, SecondCheckWithoutAHeartRateDelaysTheNextOne) {
  constexpr u64 kHoldOff = 100;
  const auto check = [&](u64 time) {
    return history.check_confirm(0, {.heart_rate = 0, .time = time}, 60 * kSecond, kHoldOff, &record).rearm;
  };
  EXPECT_EQ(check(9000), 0u);
  EXPECT_EQ(check(9050), 9050 + kHoldOff);
  EXPECT_EQ(check(9050 + kHoldOff), 0u) << "the previous check was long ago";
}

TEST_F(HeartRateHistoryTest, ClearingTheHistoryAlsoClearsTheCountOfHighRates) {
  constexpr std::size_t kCheckCount = 10;
  history.channels[0].alert_mode = 2;
  fill(120, 110, 130, 10);
  history.check_confirm(0, {130, 9000}, 60 * kSecond, 100, &record);
  EXPECT_EQ(reports.back()[kCheckCount], 12);
  history.history_clear();
  add(110);
  EXPECT_EQ(reports.back()[kCheckCount], 0);
  EXPECT_EQ(history.heart_rates_matching_check().mean, 0);
}
