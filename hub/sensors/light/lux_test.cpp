// Lux values, their median, removal of the display's light, and display brightness.
#include "hub/sensors/light/lux.h"

#include <gtest/gtest.h>

#include "hub/sensors/light/brightness.h"
#include "hub/sensors/light/light_median.h"
#include "hub/sensors/light/window_average.h"

namespace {
constexpr LightCalibration kCalibration{
    .coefficients = {0.5f, 1}, .gains = {{{1, 2, 4, 0.25f}, {1, 2, 4, 0.25f}}}, .dark = {10, 0}};

TEST(Lux, DependOnCountsTimeAndGain) {
  constexpr u8 kReference = 241;  // duration code of 15 cycles
  const struct {
    const char* what;
    LightMeasurement measurement;
    u32 lux;
  } cases[] = {
      {"as in the factory", {{1010, 100}, kReference, 1}, 400},
      {"dark", {{0, 0}, kReference, 1}, 0},
      {"only infrared", {{110, 100}, kReference, 1}, 0},
      {"twice as long", {{1010, 100}, 226, 1}, 200},
      {"twice the gain", {{1010, 100}, kReference, 2}, 200},
      {"almost too much", {{15359, 0}, kReference, 1}, 7674},
      {"too much", {{15360, 0}, kReference, 1}, kMaxLux},
      {"too much for a long measurement", {{0x8000 | 0x7FFF, 0x8000}, 1, 0xDC | 1}, kMaxLux},
      {"the chip has changed its gain", {{0x8000 | 1010, 0x8000 | 100}, kReference, 0xDC | 1}, 6000},
      {"hardly any time is left", {{0x8000 | 1010, 0x8000}, 255, 7}, 60'000},
  };
  for (const auto& [what, measurement, lux] : cases)
    EXPECT_NEAR(compute_light_level(kCalibration, measurement).lux, lux, 1) << what;
  LightCalibration behind_glass = kCalibration;
  behind_glass.cover = 2;
  EXPECT_EQ(compute_light_level(behind_glass, cases[0].measurement).lux, 800u);
}

TEST(LightSensorInterval, IsRoundedToWholeCyclesOfTheChip) {
  EXPECT_EQ(light_measurement_period_code(43), 241);
  EXPECT_EQ(light_measurement_period_code(59), 235);
  EXPECT_EQ(light_measurement_period_code(800), 1);
}

TEST(LightMedian, SmoothsExceptForStrongIncreases) {
  LightMedian median;
  u16 last = 300;
  const auto add = [&](u16 lux) { return last = median.add({.channels = 0, .lux = lux}, last).lux; };
  for (int i = 0; i < 30; ++i) EXPECT_EQ(add(300), 300);
  EXPECT_EQ(add(440), 300);
  EXPECT_EQ(add(10), 300);
  EXPECT_EQ(add(500), 500);
  EXPECT_EQ(add(2000), 500) << "it was not dim";
}

TEST(WindowAverage, WeightsValuesByTheirDuration) {
  WindowAverage<1, 120> light;
  EXPECT_EQ(light.pop_average(0, 100)[0], 0);
  light.add({2}, 150);
  light.add({4}, 180);
  light.add({9}, 200);
  EXPECT_FLOAT_EQ(light.pop_average(100, 200)[0], 1.4f);
  EXPECT_EQ(light.pop_average(200, 300)[0], 9) << "since the end of the previous window";
  EXPECT_EQ(light.pop_average(300, 400)[0], 9) << "nothing new";
  light.add({3}, 450);
  EXPECT_EQ(light.pop_average(400, 500)[0], 6) << "half of the time 9";
  for (u32 time = 400; time < 600; ++time) light.add({1}, time);
  light.add({7}, 600);
  EXPECT_EQ(light.pop_average(700, 800)[0], 7) << "the last of more values than can be stored";
}

TEST(Brightness, LevelsHavePerceptuallyEqualSteps) {
  const struct {
    float lux, nits, level;
  } cases[] = {{0, 2, 0}, {30, 16.5f, 0.3395f}, {280, 50.75f, 0.5203f}, {25000, 500, 0.8885f}};
  for (const auto& [lux, nits, level] : cases) {
    EXPECT_FLOAT_EQ(kDefaultCurve.nits_at(lux), nits);
    EXPECT_NEAR(brightness_level(nits), level, 1e-3) << lux;
  }
  const struct {
    float from, to;
    bool is_visible;
  } changes[] = {{0.5f, 0.54f, false}, {0.5f, 0.56f, true}, {0.5f, 0.41f, false}, {0.5f, 0.39f, true},
                 {0.04f, 0, true},     {0.98f, 1, true},    {0, 0, false}};
  for (const auto& [from, to, is_visible] : changes)
    EXPECT_EQ(is_visible_change(from, to), is_visible) << from << ' ' << to;
}
}  // namespace
