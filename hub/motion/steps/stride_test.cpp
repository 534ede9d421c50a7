#include "hub/motion/steps/stride.h"

#include <gtest/gtest.h>

namespace {
TEST(StepLength, DependsOnHeightAndVibration) {
  const struct {
    float deviation;
    bool runs;
    float height, centimetres;
  } cases[] = {{0.5f, false, 175, 92.576f},
               {0.1f, false, 175, 58.145f},
               {1.5f, true, 180, 137.5f},
               {20, true, 200, 244}};
  for (const auto [deviation, runs, height, centimetres] : cases) {
    StrideLength stride;
    stride.update_estimate(deviation, runs, height, 0);
    EXPECT_NEAR(stride.estimated_length(), centimetres, 0.05f) << deviation;
    EXPECT_EQ(stride.posture_corrected_length(), stride.estimated_length());
  }
}

TEST(StepLength, DecreasesOnlyGraduallyWhileTheThumbPointsUp) {
  StrideLength stride;
  stride.update_estimate(0.5f, false, 175, 0);
  const float usual = stride.posture_corrected_length();
  for (int i = 0; i < 5; ++i) stride.update_posture(true, true, 0.9f);
  stride.update_estimate(0.32f, false, 175, 0.9f);
  EXPECT_FLOAT_EQ(stride.posture_corrected_length(), 0.6f * usual + 0.4f * stride.estimated_length());
  const float decreased = stride.posture_corrected_length();
  for (int i = 0; i < 20; ++i)
    stride.update_posture(i % 5 == 4, true, 0.9f);  // pauses of four epochs are too short
  EXPECT_EQ(stride.posture_corrected_length(), decreased);
  stride.update_estimate(0.32f, false, 175, 0);
  EXPECT_EQ(stride.posture_corrected_length(), stride.estimated_length()) << "the arm hangs down again";
  for (int i = 0; i < 5; ++i) stride.update_posture(false, false, 0.9f);
  EXPECT_FLOAT_EQ(stride.posture_corrected_length(), 70.55f);
}
}  // namespace
