#include "display/pipeline/panel/brightness_scale.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
float shown_nits;

struct BrightnessScale : testing::Test {
  NativePipe pipe;
  bool is_noticed = false;
  GXV::WPMatrixHandler white{pipe, is_noticed};
  GXV::BrightnessCorrectionFactor correction{pipe, white};
  BacklightCompensator backlight{pipe};
  GXV::BrightnessScale scale{pipe, correction, backlight, [](float nits) { shown_nits = nits; }};
};

TEST_F(BrightnessScale, DimsThePictureBelowThePanelsMinimum) {
  pipe.limits = {2 << 16, 800 << 16};
  EXPECT_TRUE(scale.update_brightness_limits());
  const struct {
    float nits, panel, picture;
  } cases[] = {{100, 100, 1}, {2, 2, 1}, {1, 2, 0.5f}, {0.5f, 2, 0.25f}, {900, 800, 1}, {0, 0, 1}};
  for (const auto& [nits, panel, picture] : cases) {
    scale.brightness_changed(static_cast<u32>(nits * 65536));
    EXPECT_FLOAT_EQ(shown_nits, panel) << nits;
    EXPECT_EQ(correction.factor(), static_cast<u32>(picture * 65536)) << nits;
  }
}

TEST_F(BrightnessScale, CompensatesForTheLightLostByWhitePointCorrection) {
  scale.brightness_changed(100 << 16);
  pipe.white_luminance = 0x8000;
  scale.update_brightness_scale();
  // At 100 nits, only 31 % of the compensation is applied.
  EXPECT_NEAR(shown_nits, 100 * (0.31 * 2 + 0.69), 0.01);
  pipe.white_luminance = 0x1'0000;
  scale.update_brightness_scale();
  EXPECT_FLOAT_EQ(shown_nits, 100);
}

// The colours of the panel depend on the brightness of its backlight. If the pixels are dimmed instead, the backlight
// stays at its maximum.
TEST_F(BrightnessScale, ColourCorrectionUsesFullBacklightIfPixelsAreDimmed) {
  EXPECT_FALSE(scale.update_brightness_limits());
  for (const bool by_pixels : {true, false}) {
    pipe.is_external_link = !by_pixels;
    for (const u32 nits : {10, 100, 500}) {
      backlight.update(nits << 16);
      scale.brightness_changed(nits << 16);
      EXPECT_NEAR(backlight.key() / 65536.0, by_pixels ? 650 : nits, 1) << nits;
    }
  }
}

TEST_F(BrightnessScale, AppliesTheBrightnessLimitAgainAfterPowerLoss) {
  scale.mark_changed();
  shown_nits = -1;
  scale.update_brightness_scale();
  EXPECT_EQ(shown_nits, -1);  // the host has not set a brightness yet
  scale.brightness_changed(500 << 16);
  scale.set_brightness_limit(200);
  scale.update_brightness_scale();
  EXPECT_EQ(shown_nits, 200);
  shown_nits = 0;
  scale.update_brightness_scale();
  EXPECT_EQ(shown_nits, 0);
  scale.mark_changed();
  scale.update_brightness_scale();
  EXPECT_EQ(shown_nits, 200);
  scale.set_brightness_limit(0);
  scale.update_brightness_scale();
  EXPECT_EQ(shown_nits, 0);
}
}  // namespace
