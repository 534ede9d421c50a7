#include "display/ambient_light/perception.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {
TEST(ActiveRamps, DurationDependsOnTheBrightnessChange) {
  const struct {
    float change, seconds;
  } cases[] = {{-200, 5}, {-1, 5},        {-0.25f, 3.25f}, {-0.04f, 0.5f},
               {0, 5},    {0.07f, 3.25f}, {1, 0.1f},       {101, 0}};
  for (const auto& [change, seconds] : cases) EXPECT_NEAR(ramp_seconds(change), seconds, 1e-5) << change;
}

TEST(ActiveRamps, FastBrightnessChangesUseMoreStepsPerSecond) {
  const struct {
    float slope, rate;
  } cases[] = {{0, 10},
               {1, 10},
               {-1, 10},
               {NAN, 10},
               {100, 60.6165f},
               {-100, 60.6165f},
               {INFINITY, 60.6165f},
               {1 + 20.0f / 95, 23.1151f}};
  for (const auto& [slope, rate] : cases) EXPECT_NEAR(ramp_steps_per_second(slope), rate, 1e-4) << slope;
}

float dbv_to_nits(float perceived) { return 1000 * std::exp((perceived - 1) * std::log(500.0f)); }

TEST(BrightnessChange, IsShownWhenItIsNoticeable) {
  const struct {
    float from, to, previous_lux, lux;
    bool is_ramping, is_shown;
  } cases[] = {
      {0.5f, 0.55f, 100, 100, false, false}, {0.5f, 0.62f, 100, 100, false, true},
      {0.5f, 0.29f, 10, 10, false, true},    {0.5f, 0.29f, 100, 100, false, false},
      {0.5f, 0.24f, 100, 100, false, true},  {0.5f, 0.62f, 10, 10, false, false},
      {0.95f, 0.98f, 100, 100, false, true},  // shown, because it nearly reaches the maximum
      {0.5f, 0.51f, 1, 0, false, true},       // it has suddenly become dark
      {0.5f, 0.49f, 1, 0, false, false},     {0.5f, 0.7f, 100, 110, true, false},
      {0.5f, 0.7f, 100, 120, true, true},    {0.5f, 0.2f, 100, 80, true, true},
      {0.5f, 0.2f, 100, 90, true, false},    {0.5f, 0.55f, 100, 200, true, false},
      {0.95f, 0.98f, 100, 100, true, true},
  };
  for (const auto& [from, to, previous_lux, lux, is_ramping, is_shown] : cases) {
    const BrightnessChange change{dbv_to_nits(from), dbv_to_nits(to), lux, previous_lux, is_ramping};
    EXPECT_EQ(change.is_visible_change(), is_shown) << from << ' ' << to << ' ' << lux;
  }
}

TEST(BrightnessChange, FirstChangeIsAlwaysShown) {
  constexpr float kNits = 4.4f, kLux = 5;
  EXPECT_TRUE((BrightnessChange{0, kNits, kLux, 0, false}.is_visible_change()));
  EXPECT_FALSE((BrightnessChange{kNits, kNits, kLux, kLux, false}.is_visible_change()));
}
}  // namespace
