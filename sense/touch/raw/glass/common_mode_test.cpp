#include "sense/touch/raw/glass/common_mode.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {
TEST(CommonModeTest, RemovesNoiseButKeepsFingers) {
  constexpr std::array<u8, kChannelCount> kNodes{0, 5, 9, 14, 18, 23, 27, 30, 35, 40, 44, 47};
  std::array<u16, kMaxNodes> gains;
  gains.fill(4096);
  NodeImage pattern;
  for (u32 i = 0; i < kMaxNodes; ++i) pattern[i] = 0.1f + 0.002f * static_cast<float>(i % 7);
  CommonModeFilter common_mode;
  common_mode.reset(kNodes, pattern);
  SaturatingCounter histogram[6] = {};

  const auto lift = [&](float noise, float finger) {
    NodeImage signal{}, reference{};
    for (u32 i = 0; i < kMaxNodes; ++i) {
      reference[i] = noise * pattern[i];
      signal[i] = reference[i] / 6;
    }
    reference[9] += finger;
    common_mode.remove({}, gains, {}, signal, reference, histogram);
    return std::pair(reference, signal);
  };
  const auto [reference, signal] = lift(400, 0);
  for (u32 i = 0; i < kMaxNodes; ++i) {
    EXPECT_NEAR(reference[i], 0, 0.01);
    EXPECT_NEAR(signal[i], 0, 0.01);
  }
  EXPECT_EQ(histogram[4], 1u) << "400 * 15.43 / 2000 = 3.1";
  const auto [touched, unused] = lift(400, 1000);
  EXPECT_NEAR(touched[9], 1000, 0.01) << "the last estimate holds";
  EXPECT_EQ(histogram[4], 1u);
  common_mode.reset(kNodes, pattern);
  EXPECT_EQ(lift(0, 1000).first[9], 1000) << "a reset discards the last estimate";
}
}  // namespace
