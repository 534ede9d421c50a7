#include "hub/audio/exposure/level_meter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {
// The standard's curve, where the filter for 16 kHz is to follow it.
TEST(LevelMeter, HearsAsTheEarDoes) {
  constexpr struct {
    double frequency, weight;
  } kCurve[] = {{50, -30.2}, {100, -19.1}, {200, -10.9}, {500, -3.2}, {1000, 0.0}, {2000, 1.2}, {4000, 1.0}};
  for (const auto& [frequency, weight] : kCurve) {
    LevelMeter meter;
    constexpr u32 kRate = 16'000;
    for (u32 i = 0; i < 3 * kRate; ++i)
      meter.process(
          static_cast<float>(std::sqrt(2) * 0.1 * std::sin(2 * std::numbers::pi * frequency * i / kRate)),
          i >= kRate);
    EXPECT_NEAR(meter.level(120), 100 + weight, 0.5) << frequency << " Hz";
  }
}

TEST(LevelMeter, SilenceIsNotBelowZero) {
  LevelMeter meter;
  EXPECT_EQ(meter.level(120), 0);
  meter.process(0);
  EXPECT_EQ(meter.level(90), 0);
}
}  // namespace
