#include "hub/motion/elevation/gyro_budget.h"

#include <gtest/gtest.h>

#include "common/durations.h"

namespace {
constexpr u64 kEpoch = 2'560'000;

struct GyroscopeBudget : testing::Test {
  void simulate(u64 duration, bool walks, bool runs_for_others = false) {
    for (const u64 end = now + duration; now < end; now += kEpoch) {
      budget.update(walks, runs_for_others, now);
      if (const auto ended = budget.pop_finished_run()) run = *ended;
    }
  }
  u64 now = kEpoch;
  GyroBudget budget;
  GyroBudget::GyroRun run{};
};

TEST_F(GyroscopeBudget, RunsTheGyroscopeDuringShortWalks) {
  simulate(10 * kEpoch, false);
  simulate(2 * kEpoch, true);
  EXPECT_EQ(budget.state(), GyroBudget::kOff);
  simulate(20 * kEpoch, true);
  EXPECT_EQ(budget.state(), GyroBudget::kOn);
  simulate(22 * kEpoch, false);
  EXPECT_EQ(budget.state(), GyroBudget::kOn);
  simulate(kEpoch, false);
  EXPECT_EQ(budget.state(), GyroBudget::kOff);
  EXPECT_EQ(run.end, now - kEpoch);
  EXPECT_NEAR(run.duration, 42 * 2.56, 3);
  EXPECT_EQ(run.number, 1u);
  simulate(20 * kEpoch, true, true);  // the gyroscope already runs for another client
  EXPECT_EQ(budget.state(), GyroBudget::kOff);
}

TEST_F(GyroscopeBudget, SwitchesTheGyroscopeOffDuringLongWalks) {
  simulate(kHour, true);
  EXPECT_EQ(budget.state(), GyroBudget::kPausedWhileWalking);
  simulate(23 * kEpoch, false);
  EXPECT_EQ(budget.state(), GyroBudget::kOff);
}

TEST_F(GyroscopeBudget, IsLimitedToTwoHoursADay) {
  const auto stroll = [this](u64 duration) {
    for (const u64 end = now + duration; now < end;) {
      simulate(10 * kEpoch, true);
      simulate(15 * kEpoch, false);
    }
  };
  stroll(3 * kHour);
  EXPECT_TRUE(run.has_exceeded_limit);
  EXPECT_EQ(budget.state(), GyroBudget::kOff);
  stroll(22 * kHour);
  EXPECT_EQ(budget.state(), GyroBudget::kOn);
}

TEST_F(GyroscopeBudget, DoesNotCountTheTimeInWhichTheSensorsAreSuspended) {
  simulate(20 * kEpoch, true);
  now += 3 * kHour;
  simulate(20 * kEpoch, true);
  EXPECT_EQ(budget.state(), GyroBudget::kOn);
  simulate(23 * kEpoch, false);
  EXPECT_NEAR(run.duration, 60 * 2.56, 10);
  EXPECT_NEAR(run.total, run.duration, 10);
}
}  // namespace
