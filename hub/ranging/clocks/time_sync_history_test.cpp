#include "hub/ranging/clocks/time_sync_history.h"

#include <gtest/gtest.h>

#include <optional>

#include "hub/ranging/log.h"

LogCoalescer* HMX_log_coalescer() { return nullptr; }

namespace {
u32 lines;  // number of lines in the log
}
KSQ_status _ksq_os_log_write(LogCoalescer*, u8, const char*, const u8*) {
  ++lines;
  return KSQ_ST_OK;
}

namespace {
struct RadioAndHubClocks : testing::Test {
  std::optional<u64> hub(u64 ticks) const {
    u64 time;
    return history.a_to_b_time(ticks, time) ? std::optional(time) : std::nullopt;
  }
  std::optional<u64> radio(u64 time) const {
    u64 ticks;
    return history.b_to_a_time(time, ticks) ? std::optional(ticks) : std::nullopt;
  }

  TimeSyncHistory history{"RH", {1 / 38.4, {115'200'000, 3'000'000}, {384'000'000, 10'000'000}}};
};

TEST_F(RadioAndHubClocks, ConvertTimesAtTheNominalRateAfterOneSyncEvent) {
  EXPECT_FALSE(hub(0));
  history.addTimeSyncEvent(1'000'000, 500'000);
  EXPECT_EQ(hub(1'000'384), 500'010);
  EXPECT_EQ(hub(1'000'000 - 384), 499'990);
  EXPECT_EQ(radio(500'010), 1'000'384);
  EXPECT_TRUE(hub(1'000'000 + 115'200'000));
  EXPECT_FALSE(hub(1'000'001 + 115'200'000));
}

TEST_F(RadioAndHubClocks, RatioOfTheirRatesIsCalculatedFromTwoSyncEvents) {
  history.addTimeSyncEvent(0, 100);
  history.addTimeSyncEvent(384, 200);
  EXPECT_EQ(hub(192), 150);
  EXPECT_EQ(hub(768), 300);
  EXPECT_EQ(radio(150), 192);
  EXPECT_FALSE(radio(3'000'201));
}

TEST_F(RadioAndHubClocks, AreSynchronisedAgainAfterTheRadioRestarts) {
  history.addTimeSyncEvent(1000, 1000);
  history.addTimeSyncEvent(2000, 1010);
  history.addTimeSyncEvent(500, 2000);  // the radio has restarted
  EXPECT_EQ(hub(500 + 384), 2010);
  history.addTimeSyncEvent(1000, 2000 + 10'000'001);
  EXPECT_EQ(hub(1000 + 384), 2010 + 10'000'001);
}

TEST_F(RadioAndHubClocks, RejectTimesThatConvertToNegativeValues) {
  history.addTimeSyncEvent(1'000'000, 100);
  EXPECT_EQ(hub(1'000'000 - 3'840), 0);
  EXPECT_FALSE(hub(1'000'000 - 3'880));
  history.addTimeSyncEvent(1'000'000, 200);
  EXPECT_FALSE(hub(1'000'000));
  EXPECT_FALSE(radio(150));
}

TEST_F(RadioAndHubClocks, FailedTimeConversionIsLoggedOncePerSyncEvent) {
  constexpr u64 kTooFar = 115'200'001;
  lines = 0;
  EXPECT_FALSE(hub(0));
  EXPECT_FALSE(radio(0));
  EXPECT_EQ(lines, 1);
  history.addTimeSyncEvent(0, 100);
  EXPECT_FALSE(hub(kTooFar));
  EXPECT_FALSE(hub(kTooFar));
  EXPECT_EQ(lines, 2);
}
}  // namespace
