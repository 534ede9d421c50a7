// Checks the images that are calculated from the raw measurements of a simulated touch glass.
#include "sense/touch/raw/glass/glass_images.h"

#include <gtest/gtest.h>

#include "soc/sense/touch_glass.h"

namespace {
struct GlassImagesTest : testing::Test {
  GlassImagesTest() { images.reset(8, 6, {}); }

  // Processes a frame in which each node has its own offset, which the baseline has to remove.
  void measure(const std::vector<soc::Finger>& fingers, double offset = 0) {
    RawFrame frame{.header = {.time = time += 16}, .flags = flags, .present = 1 << kReference | 1 << kSignal};
    const auto reference = glass.measure(fingers), signal = glass.measure(fingers, 0.8);
    for (u32 i = 0; i < kMaxNodes; ++i) {
      frame.images[kReference][i] = static_cast<float>(reference[i] + 500 + 7 * i + offset);
      frame.images[kSignal][i] = static_cast<float>(signal[i] + 900 - 5 * i + offset);
    }
    images.process(frame, context, contacts);
  }
  void measure_for(u32 milliseconds, const std::vector<soc::Finger>& fingers = {}, double offset = 0) {
    for (const u32 end = time + milliseconds; time < end;) measure(fingers, offset);
  }
  s16 largest() const { return *std::ranges::max_element(images.position); }
  s16 smallest() const { return *std::ranges::min_element(images.position); }

  TouchParameters parameters = {};
  TouchModelMatrices matrices = {};
  GlassImages images{parameters, matrices};
  soc::TouchGlass glass{.rows = 8, .columns = 6, .noise = 1};
  GlassImages::ProcessingContext context = {};
  TouchContacts contacts = {};
  u16 flags = 0;
  u32 time = 1000;
};

TEST_F(GlassImagesTest, ShowOnlyChanges) {
  for (u32 i = 0; i < 8; ++i) {
    measure({{10, 15}});
    EXPECT_LT(largest(), 10) << "the finger was there from the beginning";
  }
  images.reset(8, 6, {});
  measure_for(200);
  measure({{10, 15}});
  EXPECT_GT(largest(), 700);
  EXPECT_GE(smallest(), -20);
  measure({});
  EXPECT_LT(largest(), 20);
}

TEST_F(GlassImagesTest, AreMultipliedByTheGainsOnRequest) {
  constexpr u16 kHalf = 2048;
  std::ranges::fill(parameters.position_gains, kHalf);
  measure_for(200);
  measure({{10, 15}});
  const s16 plain = largest();
  context.options = kApplyGains;
  measure({{10, 15}});
  EXPECT_NEAR(largest(), plain / 2, 10);
}

TEST_F(GlassImagesTest, FollowDriftWithoutDetectingATouch) {
  measure_for(200);
  s16 worst = 0;
  for (double warmth = 0; warmth < 300; warmth += 1) {
    measure_for(100, {}, warmth);
    worst = std::max(worst, largest());
  }
  EXPECT_LT(worst, 40);
}

TEST_F(GlassImagesTest, StillShowAFingerAfterItRestsForOneMinute) {
  measure_for(200);
  context.touch.is_touched = true;
  measure_for(60000, {{10, 15}});
  EXPECT_GT(largest(), 700);
}

TEST_F(GlassImagesTest, CorrectABaselineThatIncludedAFinger) {
  measure_for(200, {{10, 15}});
  measure({});
  EXPECT_LT(smallest(), -700) << "the finger is missing";
  measure_for(600);
  EXPECT_GT(smallest(), -20);
  measure({{10, 15}});
  EXPECT_GT(largest(), 700);
}

TEST_F(GlassImagesTest, DiscardTheBaselineWhenTheControllerModeChanges) {
  measure_for(200);
  for (double warmth = 0; warmth < 100; warmth += 1) measure_for(100, {}, warmth);
  flags = RawImageHeader::kTouchActive;
  measure({}, 300);
  EXPECT_TRUE(images.has_discarded_baseline());
  measure_for(200, {}, 300);
  EXPECT_LT(largest(), 20);
  EXPECT_GT(smallest(), -20) << "the previous drift has no effect";
}
}  // namespace
