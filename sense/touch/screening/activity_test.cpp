/*
 * Feeds track_activity one level in steps of 20 ms and checks whether the glass is busy at the end
 * of each phase.
 */
#include "sense/touch/screening/activity.h"

#include <gtest/gtest.h>

TEST(TouchActivity, GlassStaysBusyForTwoMoreSeconds) {
  ScreeningRecord record{};
  u32 time = 1000;
  const auto is_busy_after = [&](u32 milliseconds, s32 level) {
    for (const u32 end = time + milliseconds; time < end;) track_activity(time += 20, level, 0, record);
    return record.is_busy != 0;
  };
  EXPECT_FALSE(is_busy_after(1000, 24));
  EXPECT_TRUE(is_busy_after(5000, 25));
  EXPECT_TRUE(is_busy_after(1900, 0));
  // The last level of 25 is 2020 ms old before this phase ends.
  EXPECT_FALSE(is_busy_after(200, 0));
  EXPECT_TRUE(is_busy_after(20, 25));
  EXPECT_TRUE(is_busy_after(5000, 11)) << "the glass is not calm yet";
  EXPECT_FALSE(is_busy_after(20, 10));
}
