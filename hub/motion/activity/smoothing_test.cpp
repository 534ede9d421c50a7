#include "hub/motion/activity/smoothing.h"

#include <gtest/gtest.h>

namespace {
TEST(ActivitySmoothing, ReportsOnlyLastingActivities) {
  const struct {
    u32 seems, epochs, reported;
  } life[] = {{kStill, 2, kStill},
              {kStill, 1, kResting},
              {kWalking, 1, kMoving},
              {kWalking, 1, kWalking},
              {kMoving, 20, kWalking},
              {kLightMovement, 1, kMoving},
              {kLightMovement, 1, kLightMovement},
              {kRunning, 1, kMoving},
              {kRunning, 1, kRunning},
              {kExercise, 1, kExercise},
              {kWalking, 1, kWalking},
              {kCycling, 1, kMoving},
              {kCycling, 5, kCycling},
              {kStill, 1, kMoving},
              {kStill, 1, kStill},
              {kStill, 3, kStill},
              {kStill, 1, kResting}};
  ActivitySmoothing smoothing;
  for (const auto [seems, epochs, reported] : life) {
    for (u32 i = 0; i < epochs; ++i) smoothing.smoothEvent(ActivitySmoothing::event_for_code(seems));
    EXPECT_EQ(smoothing.reportedCode(), reported) << std::hex << seems;
  }
  smoothing.smoothEvent(ActivitySmoothing::kFastTravelDetected);
  smoothing.smoothEvent(ActivitySmoothing::event_for_code(kLightMovement));
  EXPECT_EQ(smoothing.reportedCode(), kRidingInVehicle);
}
}  // namespace
