#include "sense/accelerometer/samples.h"

#include <gtest/gtest.h>

#include "sense/accelerometer/reports.h"

void accel_report_clients(u32, u32) {}

// Nobody has taken one for too long.
TEST(AccelerometerSamples, GiveWayToNewerOnes) {
  const auto store = [](u64 time) {
    accel_sample sample{.time = time, .flags = accel_sample::kFilled};
    accel_store(sample);
    return (sample.flags & accel_sample::kOverflow) != 0;
  };
  for (u32 time = 1; time < kAccelSamples; ++time) EXPECT_FALSE(store(time)) << time;
  EXPECT_TRUE(store(kAccelSamples));
  accel_sample sample;
  for (u32 time = 2; time <= kAccelSamples; ++time) {
    ASSERT_TRUE(accel_take_unread(&sample));
    EXPECT_EQ(+sample.time, time);
  }
  EXPECT_FALSE(accel_take_unread(&sample));
}
