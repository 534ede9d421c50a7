#include "sense/optical/features/channel_feature.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {
// A pulse with 72 beats per minute and a large constant light.
OpticalSample sample_at(u32 frame, u32 rate, double amplitude) {
  const double seconds = frame / static_cast<double>(rate);
  const double pulse = amplitude * std::sin(2 * std::numbers::pi * 1.2 * seconds);
  return {.rate = static_cast<u16>(rate),
          .flags = kSampleValid,
          .value = static_cast<s32>(2'000'000 + pulse),
          .second_value = 500'000};
}

TEST(ChannelFeatureExtractor, MeasuresThePulseAtEachSamplingRate) {
  constexpr double kAmplitude = 10'000;
  for (const u32 rate : {64u, 128u, 256u}) {
    SCOPED_TRACE(rate);
    ChannelFeatureExtractor feature;
    const auto [frames, warm_up] = ChannelFeatureExtractor::window_for(rate);
    const u32 first = static_cast<u32>(frames + warm_up);
    for (u32 i = 1; i <= first + static_cast<u32>(frames); ++i) {
      const auto record = feature.add(sample_at(i, rate, kAmplitude));
      ASSERT_EQ(record.has_value(), i == first || i == first + static_cast<u32>(frames)) << i;
      if (!record || i == first) continue;
      EXPECT_NEAR(record->amplitude, 2 * kAmplitude, 0.1 * kAmplitude);
      EXPECT_NEAR(record->deviation, kAmplitude / std::numbers::sqrt2, 0.05 * kAmplitude);
      EXPECT_NEAR(record->mean_difference, 1'500'000, kAmplitude);
      EXPECT_EQ(record->flagged_frames, 0);
    }
  }
}

TEST(ChannelFeatureExtractor, RestartsAfterASaturatedSample) {
  ChannelFeatureExtractor feature;
  const auto [frames, warm_up] = ChannelFeatureExtractor::window_for(64);
  const u32 all = static_cast<u32>(frames + warm_up);
  for (u32 i = 1; i < all; ++i) ASSERT_FALSE(feature.add(sample_at(i, 64, 1000)));
  OpticalSample overrun = sample_at(0, 64, 1000);
  overrun.flags = kSampleSaturated;
  EXPECT_FALSE(feature.add(overrun));
  for (u32 i = 1; i < all; ++i) ASSERT_FALSE(feature.add(sample_at(i, 64, 1000)));
  EXPECT_TRUE(feature.add(sample_at(all, 64, 1000)));
}
}  // namespace
