#include "hub/motion/elevation/pressure_low_pass.h"

#include <gtest/gtest.h>

#include <vector>

// Values are stamped earlier than their samples. A time before the boot would wrap around to the far future.
TEST(PressureLowPassFilter, ReturnsOnlyTimesAfterTheBoot) {
  PressureLowPassFilter filter;
  for (u64 time = 40'000; time < 1'000'000; time += 40'000)
    if (const auto entry = filter.add(101'325, time)) {
      EXPECT_LT(entry->time, time);
    }
}

// The intervals are those of the barometer: the first two while the wearer walks, the last one at rest.
TEST(PressureLowPassFilter, ReturnsValuesOnlyForSamplesLessThan80MsApart) {
  const struct {
    u64 interval;
    u32 least, most;  // number of values in ten seconds
  } cases[] = {{33'333, 40, 50}, {41'660, 40, 50}, {1'000'000, 0, 0}};
  for (const auto& [interval, least, most] : cases) {
    PressureLowPassFilter filter;
    std::vector<float> values;
    for (u64 time = 1'000'000; time < 11'000'000; time += interval)
      if (const auto entry = filter.add(101'325, time)) {
        EXPECT_EQ(entry->time, time - 300'000);
        values.push_back(entry->pressure);
      }
    EXPECT_GE(values.size(), least) << interval;
    EXPECT_LE(values.size(), most) << interval;
    if (!values.empty()) {
      EXPECT_NEAR(values.back(), 101'325, 5);
    }
  }
}
