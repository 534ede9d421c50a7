// needs: sense/variants/second_generation/skin_contact/limits.cpp
#include "sense/variants/second_generation/skin_contact/quick_check.h"

#include <gtest/gtest.h>

namespace {
u32 tunings;

struct QuickContactCheckTest : testing::Test {
  QuickContactCheckTest() { tunings = 0; }
  u32 watch(u32 frames) {  // returns the number of frames until the check reports a Reason; 0: it does not
    for (u32 i = 1; i <= frames; ++i)
      if (reason = check.step(light, false, 85); reason != QuickContactCheck::kNoReason) return i;
    return 0;
  }
  QuickContactCheck check{[] { ++tunings; }};
  QuickContactCheckLight light{.state = QuickContactCheckLight::kUsable,
                               .lit = 2'100'000,
                               .dark = 100'000,
                               .drive = {.current = 10, .gain = 12}};
  u8 reason = 0;
};

TEST_F(QuickContactCheckTest, DetectsWatchRemovalWithinAFewFrames) {
  EXPECT_EQ(watch(300), 0u);
  light.lit = 1'500'000;
  EXPECT_EQ(watch(300), 0u) << "tightened";
  light.lit = 200'000;
  EXPECT_NEAR(watch(20), 5, 1);
  EXPECT_EQ(reason, QuickContactCheck::kLowLight);
}

TEST_F(QuickContactCheckTest, ReportsSaturationIfLedsHardlyIncreaseTheFirstReading) {
  light.lit = 200'000;
  EXPECT_EQ(watch(300), 41u);
  EXPECT_EQ(reason, QuickContactCheck::kSaturatedAtStart);
}

// Sunlight saturates the photodiodes. Gain control dims the LED, but some frames are still saturated afterwards.
TEST_F(QuickContactCheckTest, ContinuesIfGainControlDimsTheLedInSunlight) {
  EXPECT_EQ(watch(100), 0u);
  light.drive.current = 2;
  light.is_flagged = true;
  light.lit = light.dark = 9'000'000;
  EXPECT_EQ(watch(60), 0u);
  light.is_flagged = false;
  light.lit = 500'000;
  light.dark = 100'000;
  EXPECT_EQ(watch(300), 0u);
}

TEST_F(QuickContactCheckTest, AlsoRecordsFramesWithoutUsableLight) {
  for (const auto state : {QuickContactCheckLight::kNone, QuickContactCheckLight::kUnusable}) {
    watch(1);
    EXPECT_FALSE(check.has_reportable_record()) << "it waits for gain control";
    light.state = state;
    watch(1);
    EXPECT_TRUE(check.has_reportable_record()) << state;
    light.state = QuickContactCheckLight::kUsable;
  }
}

TEST_F(QuickContactCheckTest, SkipsEverySecondGainAdjustmentWhileTheLightIsTooBright) {
  light.lit = 9'000'000;
  watch(3 * (40 + 80));
  EXPECT_EQ(tunings, 2u);
}

TEST_F(QuickContactCheckTest, AdjustsTheGainTheFirstTimeTheLightIsTooBright) {
  light.lit = 9'000'000;
  for (const u32 detection : {1, 2}) {
    check.begin();
    watch(40 + 80);
    EXPECT_EQ(tunings, detection);
  }
}
}  // namespace
