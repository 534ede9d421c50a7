#include "sense/merva/turning/dead_band.h"

#include <gtest/gtest.h>

namespace {
struct DeadBand : testing::Test {
  // Turns the crown step by step, and returns how many steps count.
  s32 turn(u32 steps, s16 direction = 1) {
    s32 counted = 0;
    for (u32 i = 0; i < steps; ++i) counted += band.filter_step(direction, true, time += kFrame, kLimits);
    return counted;
  }
  void rest(u32 frames) {
    for (u32 i = 0; i < frames; ++i) EXPECT_EQ(band.filter_step(0, false, time += kFrame, kLimits), 0);
  }

  static constexpr u64 kFrame = 1000;  // in microseconds
  static constexpr MervaDeadBand::Limits kLimits{.steps = 5, .decay = 10 * kFrame};
  MervaDeadBand band;
  u64 time = 0;
};
}  // namespace

TEST_F(DeadBand, IgnoresStepsAfterAChangeOfDirection) {
  EXPECT_EQ(turn(4), 0);
  EXPECT_EQ(turn(20), 20);
  EXPECT_EQ(turn(9, -1), 0);
  EXPECT_EQ(turn(20, -1), -20);
}

TEST_F(DeadBand, ForgetsStepsGraduallyAtRest) {
  turn(5);
  rest(20);
  EXPECT_EQ(turn(2), 1) << "two steps are forgotten";
  rest(100);
  EXPECT_EQ(turn(4), 0);
  EXPECT_EQ(turn(1), 1);
}
