#include "hub/motion/feeds/gyroscope_filter.h"

#include <gtest/gtest.h>

#include "common/durations.h"

namespace {
struct Gyroscope : testing::Test {
  // Simulates a second of constant rotation. Returns the number of output samples.
  u32 turn_for_a_second(u32 interval, float rate) {
    u32 passed = 0;
    for (const u64 end = now + kSecond; now < end;) {
      now += interval;
      if (const auto sample = filter.filter({{0, 0, rate}, 25, now})) {
        ++passed;
        last = sample->rate.z;
      }
    }
    return passed;
  }

  GyroscopeFilter filter;
  u64 now = kSecond;
  float last = 0;
};

TEST_F(Gyroscope, SamplesAreReducedToFiftyASecond) {
  const struct {
    u32 interval, passed;
  } cases[] = {{1000, 50}, {1250, 50}, {2500, 50}, {5000, 50}, {10'000, 50}, {20'000, 50}, {40'000, 25}};
  for (const auto& [interval, passed] : cases) {
    turn_for_a_second(interval, 0);
    EXPECT_EQ(turn_for_a_second(interval, 100), passed) << interval;
    EXPECT_NEAR(last, 100, 0.01) << interval;
  }
  EXPECT_EQ(filter.peak_rotation_rate(), 100);
}

TEST_F(Gyroscope, OperatingTimeExcludesPeriodsWhenItIsOff) {
  filter.set_interval(10'000);
  turn_for_a_second(10'000, 1);
  EXPECT_FALSE(filter.set_interval(0));
  now += 60 * kSecond;
  turn_for_a_second(10'000, 1);
  EXPECT_NEAR(static_cast<double>(filter.active_time()), 2 * kSecond, 100'000);
}
}  // namespace
