#include "display/pipeline/panel/dimming_ramp.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
using GXV::RuntimeProperty;

struct DimmingRamp : testing::Test {
  DimmingRamp() { ramp.did_boot(); }
  std::vector<float> run() {  // calls `step` until the gain stays the same, and returns all gains
    std::vector<float> gains;
    while (ramp.step()) gains.push_back(ramp.gain());
    return gains;
  }

  NativePipe pipe;
  GXV::Property<RuntimeProperty::blendOutCSCMethod> conversion{pipe.properties, 0};
  int switches = 0;
  GXV::DimmingRamp ramp{pipe, [this] { ++switches; }};
};

TEST_F(DimmingRamp, RestoresFullLayerBrightnessInSteps) {
  ramp.set_target_gain(0.5f);
  EXPECT_EQ(run(), std::vector{0.5f});  // in a single step, because the host has not configured any steps
  EXPECT_EQ(ramp.set_record({.version = 1, .floor = 0x1'0000, .steps_down = 4, .steps_up = 2}), GXV_OK);
  ramp.set_target_gain(0);  // 0 means full light, like 1
  EXPECT_TRUE(ramp.step());
  EXPECT_EQ(ramp.gain(), 0.75f);
  EXPECT_EQ(ramp.light(), 0.75f);
  EXPECT_FLOAT_EQ(ramp.light_compensation_factor(), 4.0f / 3);
  EXPECT_EQ(run(), std::vector{1.0f});
  ramp.set_target_gain(0.6f);
  EXPECT_EQ(run(), std::vector{0.6f});  // a decrease takes a single step
}

// The host reports the trend of the picture's brightness, here 7. It counts as high if it is at least the limit that
// set_brightness_trend_limit() sets.
TEST_F(DimmingRamp, DimsInStepsIfThePicturesBrightnessTrendIsHigh) {
  EXPECT_EQ(ramp.set_record({.version = 2, .floor = 0x1'0000, .steps_down = 4, .trend = 7}), GXV_OK);
  ramp.set_brightness_trend_limit(8);
  EXPECT_FALSE(ramp.step());
  ramp.set_brightness_trend_limit(7);
  EXPECT_EQ(run(), (std::vector{0.875f, 0.75f, 0.625f, 0.5f}));
}

TEST_F(DimmingRamp, HostCanReadBackItsDimmingSettings) {
  const DimmingRampRecord record{.version = 2, .floor = 0x8000, .steps_down = 4, .steps_up = 9, .trend = 3};
  DimmingRampRecord back;
  EXPECT_EQ(ramp.set_record(record), GXV_OK);
  EXPECT_EQ(ramp.get_record(back), GXV_OK);
  EXPECT_EQ(std::memcmp(&record, &back, sizeof back), 0);
  EXPECT_EQ(ramp.set_record({.version = 3}), GXV_UNSUPPORTED);
  EXPECT_EQ(ramp.set_record({.version = 1}), GXV_OK);
  EXPECT_EQ(ramp.get_record(back), GXV_OK);
  EXPECT_EQ(back.version, 1u);
}

TEST_F(DimmingRamp, SelectingAColourConversionDisablesTheDimming) {
  ramp.set_target_gain(0.5f);
  run();
  EXPECT_EQ(ramp.light(), 0.5f);
  for (const auto& [id, value] : {std::pair(RuntimeProperty::blendOutCSCMethod, 1u),
                                  {RuntimeProperty::blendOutCSCMethod, 0u},
                                  {RuntimeProperty::enableHighGrayOD, 0u}}) {
    const int before = switches;
    EXPECT_EQ(pipe.properties.set(id, value), GXV_OK);
    EXPECT_EQ(switches, before + 1);
    ramp.step();
    EXPECT_EQ(ramp.light(), ramp.is_active() ? 0.5f : 1);
  }
  ramp.set_default_layer_brightness(
      0.25f);  // while the dimming is off, the layers emit a quarter of their light
  ramp.step();
  EXPECT_EQ(ramp.light(), 0.25f);
}
}  // namespace
