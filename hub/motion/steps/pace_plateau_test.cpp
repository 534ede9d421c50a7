#include "hub/motion/steps/pace_plateau.h"

#include <gtest/gtest.h>

namespace {
void walk(QVRPacePlateau& plateau, int epochs, float pace, float cadence = 2) {
  for (int i = 0; i < epochs; ++i) plateau.update(cadence * 60, 60, 60 / pace);
}

TEST(PacePlateau, LearnsThePaceFromTwoEqualMeasurements) {
  QVRPacePlateau plateau;
  walk(plateau, 1, 0.75f);
  EXPECT_EQ(plateau.state(), QVRPacePlateau::kLearning);
  walk(plateau, 1, 0.75f);
  EXPECT_EQ(plateau.state(), QVRPacePlateau::kCalibrated);
  EXPECT_FLOAT_EQ(plateau.calibratedPace(), 0.75f);
  EXPECT_FLOAT_EQ(plateau.calibratedCadence(), 2);
}

TEST(PacePlateau, VerySlowWalkingDoesNotChangeTheUsualPace) {
  QVRPacePlateau plateau;
  walk(plateau, 10, 0.75f);
  walk(plateau, 5, 1.4f);
  EXPECT_FLOAT_EQ(plateau.calibratedPace(), 0.75f);
  walk(plateau, 30, 0.5f, 2.5f);
  EXPECT_NEAR(plateau.calibratedPace(), 0.5f, 0.02f);
  EXPECT_NEAR(plateau.calibratedCadence(), 2.5f, 0.05f);
}

TEST(PacePlateau, DiscardsThePaceAfterALongRest) {
  QVRPacePlateau plateau;
  walk(plateau, 2, 0.75f);
  const auto rest = [&](int epochs) {
    for (int i = 0; i < epochs; ++i) plateau.update(0, 0, 0);
  };
  rest(2);
  EXPECT_EQ(plateau.state(), QVRPacePlateau::kCalibrated);
  rest(1);
  EXPECT_EQ(plateau.state(), QVRPacePlateau::kIdle);
  rest(1);
  EXPECT_GT(plateau.calibratedPace(), 0) << "what was learnt may still be true";
  rest(1);
  EXPECT_EQ(plateau.calibratedPace(), 0);
}
}  // namespace
