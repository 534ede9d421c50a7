#include "display/ambient_light/ramps.h"

#include <gtest/gtest.h>

#include <string>

namespace {
struct Steps {
  LTQRamp ramp(const char* name, const void* owner, float start, float end, u64 duration) {
    return {start, end, duration, 60, owner, name, [this, name](float value, u64 remaining) {
              text += name + std::to_string(int(value)) + (remaining ? " " : ". ");
            }};
  }
  std::string text;
};

TEST(ActiveRamps, ReachTheirTargets) {
  Steps steps;
  ActiveRamps ramps;
  const int first = 0, second = 0;
  ramps.add(steps.ramp("a", &first, 100, 200, 100), 1000);
  ramps.add(steps.ramp("b", &second, 50, 0, 50), 1010);
  for (u64 now = 1010; now <= 1110; now += 25) ramps.step(now);
  EXPECT_EQ(steps.text, "a110 b50 a135 b25 a160 b0. a185 a200. ");
  EXPECT_TRUE(ramps.is_empty());
}

TEST(ActiveRamps, ReplaceTheOwnersPreviousRamp) {
  Steps steps;
  ActiveRamps ramps;
  const int owner = 0;
  ramps.add(steps.ramp("a", &owner, 100, 200, 100), 0);
  ramps.step(50);
  ramps.add(steps.ramp("b", &owner, 150, 100, 50), 60);
  ramps.step(85);
  ramps.add(steps.ramp("c", &owner, 125, 200, 0), 90);
  ramps.step(90);
  EXPECT_EQ(steps.text, "a150 b125 c200. ");
  EXPECT_TRUE(ramps.is_empty());
}
}  // namespace
