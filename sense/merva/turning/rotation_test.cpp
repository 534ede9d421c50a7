#include "sense/merva/turning/rotation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {
constexpr u16 kDark[kMervaPixelCount] = {};

// The sensor's pixels after the pattern has moved by `place` periods.
struct Pattern {
  explicit Pattern(double place, double contrast = 768) {
    for (u32 i = 0; i < kMervaPixelCount; ++i)
      pixels[i] =
          static_cast<u16>(contrast * (0.5 + 0.5 * std::cos(2 * std::numbers::pi * (place - i / 8.))));
  }
  u16 pixels[kMervaPixelCount];
};

int steps_of(double periods_per_frame, u32 frames, double contrast) {
  MervaRotation rotation;
  int steps = 0;
  for (u32 i = 0; i < frames; ++i) {
    rotation.update(Pattern(i * periods_per_frame, contrast).pixels, kDark, false);
    steps += rotation.step();
  }
  return steps;
}

TEST(MervaRotation, FollowsThePatternAtAnyContrast) {
  for (const double contrast : {300, 768, 4000})
    for (const double speed : {0.001, 0.01, 0.1, 0.25, -0.01, -0.25})
      EXPECT_NEAR(steps_of(speed, 2000, contrast), 4 * speed * 2000, 1 + std::abs(4 * speed))
          << contrast << ' ' << speed;
  EXPECT_EQ(steps_of(0, 100, 0), 0) << "nothing to be seen";
}

TEST(MervaRotation, CalculatesAnglesWithinTwoDegrees) {
  for (int degrees = -175; degrees < 180; degrees += 5) {
    const double angle = degrees * std::numbers::pi / 180;
    const s16 found =
        merva_arctangent(static_cast<s32>(3e6 * std::cos(angle)), static_cast<s32>(3e6 * std::sin(angle)));
    EXPECT_NEAR(found * 360. / 65536, degrees, 2);
  }
}

TEST(MervaRotation, AdaptsTheSensorsFrameRateToTheCrownsSpeed) {
  struct Case {
    double speed;  // periods per frame
    u32 rate;
    std::optional<u32> fourth, fifth;
  };
  for (const auto& [speed, rate, fourth, fifth] : {Case{0.05, 12, {}, 11},
                                                   {0.05, 10, {}, 10},
                                                   {0.14, 12, {}, {}},
                                                   {0.2, 13, 13, 13},
                                                   {0.2, 10, 11, 11}}) {
    MervaRotation rotation;
    for (int i = 0; i < 100; ++i) rotation.update(Pattern(i * speed).pixels, kDark, false);
    std::optional<u32> last[5];
    for (auto& wanted : last) wanted = rotation.suggested_frame_rate(rate);
    EXPECT_EQ(last[3], fourth) << speed << ' ' << rate;
    EXPECT_EQ(last[4], fifth) << speed << ' ' << rate;
    EXPECT_EQ(rotation.suggested_frame_rate(rate), fourth)
        << "waits again before it reduces the rate further";
  }
}
}  // namespace
