#include "hub/motion/fall/tilt_turns.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
// Returns the description of an impact in the middle of a tilt curve. The curve consists of straight lines between the
// corners.
FallImpactRecord fill_features(std::vector<std::pair<u32, float>> corners) {
  TiltHistory history;
  for (u32 i = 0, next = 1; i < 140; ++i) {
    if (i > corners[next].first) ++next;
    const auto [from, start] = corners[next - 1];
    const auto [to, end] = corners[next];
    history.push(
        {10'000 * i, start + (end - start) * static_cast<float>(i - from) / static_cast<float>(to - from)});
  }
  FallImpactRecord impact;
  impact.peakTimestamp = 700'000;
  fill_tilt_features(history, impact);
  return impact;
}

TEST(TiltReversals, AreMeasuredAroundTheImpact) {
  const FallImpactRecord impact = fill_features({{0, 0}, {20, -30}, {75, 60}, {139, 20}});
  EXPECT_NEAR(impact.tilt_before, 90, 2);
  EXPECT_NEAR(impact.tilt_after, -40, 2);
  EXPECT_NEAR(impact.tilt_at_impact, 60, 2);
  EXPECT_NEAR(impact.max_before, 90, 2);
  EXPECT_NEAR(impact.max_after, 40, 2);
}

// The arm reverses its direction long before or long after the impact. The impact then splits a turn into two parts,
// which are smaller here than the arm's other turns.
TEST(TiltReversals, IncludeLargerTurnsBeforeAndAfterTheImpact) {
  const FallImpactRecord after_turn = fill_features({{0, 0}, {30, 80}, {139, 40}});
  EXPECT_NEAR(after_turn.tilt_before, -15, 2);
  EXPECT_NEAR(after_turn.tilt_after, -25, 2);
  EXPECT_NEAR(after_turn.max_before, 80, 2);
  EXPECT_NEAR(after_turn.max_after, 25, 2);

  const FallImpactRecord before_turn = fill_features({{0, 60}, {20, 0}, {109, 90}, {139, 20}});
  EXPECT_NEAR(before_turn.tilt_before, 50, 2);
  EXPECT_NEAR(before_turn.tilt_after, 40, 2);
  EXPECT_NEAR(before_turn.max_before, 60, 2);
  EXPECT_NEAR(before_turn.max_after, 70, 2);
}

TEST(TiltReversals, AContinuousTurnIsSplitAtTheImpact) {
  const FallImpactRecord impact = fill_features({{0, -70}, {139, 70}});
  EXPECT_NEAR(impact.tilt_before, 70, 1);
  EXPECT_NEAR(impact.tilt_after, 70, 1);
  EXPECT_EQ(impact.max_before, impact.tilt_before);
  EXPECT_EQ(impact.max_after, impact.tilt_after);
}
}  // namespace
