#include "hub/motion/attitude/proactive_estimation.h"

#include <gtest/gtest.h>

#include "common/durations.h"
#include "hub/motion/activity/activity_code.h"

namespace {
struct GyroscopeBiasEstimation : testing::Test {
  // Updates the estimation once a second. Returns for how many seconds the gyroscope was on.
  u32 simulate(u32 seconds, u32 activity, bool is_used = false, bool finds_rest = true) {
    u32 on = 0;
    for (; seconds; --seconds) {
      estimation.update(activity, is_used, now += kSecond);
      if (estimation.is_on() && finds_rest) estimation.on_bias_measured_at_rest();
      on += estimation.is_on();
    }
    return on;
  }
  u64 now = 3600 * kSecond;
  ProactiveBiasEstimation estimation;
};

TEST_F(GyroscopeBiasEstimation, RunsBrieflyWhileTheWearerRests) {
  EXPECT_EQ(simulate(100, kWalking), 0u);
  EXPECT_EQ(simulate(100, kResting, true), 0u);  // another client already uses the gyroscope
  EXPECT_EQ(simulate(850, kResting), 1u);
  EXPECT_EQ(estimation.pop_event(), ProactiveBiasEstimation::kAtRest);
  EXPECT_EQ(simulate(900, kResting), 1u);
  EXPECT_TRUE(estimation.has_rested_long());
}

TEST_F(GyroscopeBiasEstimation, StopsAfterTenSecondsOrOnMovement) {
  EXPECT_EQ(simulate(100, kResting, false, false), 11u);
  EXPECT_EQ(estimation.pop_event(), ProactiveBiasEstimation::kTimedOut);
  simulate(900, kResting, false, false);
  EXPECT_EQ(simulate(1, kWalking), 0u);
  estimation.set_pause_duration(0xFFFF);
  EXPECT_EQ(simulate(2000, kResting), 0u);
}
}  // namespace
