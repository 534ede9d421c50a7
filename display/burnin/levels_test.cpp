#include "display/burnin/levels.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {
const BicParams& kPanel = bics_params(30);

// The value that the hardware counts for a pixel, multiplied by the weight of its frame, must be the wear at every
// brightness.
TEST(BicBrightnessLevels, StatisticsMeasureWearCorrectlyAtAnyBrightness) {
  for (const double nits : {5.0, 60.0, 199.0, 200.0, 480.0, 650.0, 999.0}) {
    const BicBrightnessLevels levels = BicBrightnessLevels::at(kPanel, nits);
    const double range = 1u << levels.statistics_shift;
    const BicWearByLightTable table = bic_wear_by_light_table(kPanel, range);
    for (const double pixel : {0.5, 1.0}) {
      const double counted = table[0][static_cast<u32>(pixel * levels.band_level / range * 64 + 0.5)];
      const double wear = std::pow(pixel * nits / 1000, 1.5);
      EXPECT_LE(pixel * levels.band_level, range);
      const double weight = bis_weight(kPanel, levels, 0);
      // The tolerance is necessary because the table has only 64 steps.
      EXPECT_NEAR(counted * kPanel.unit * weight, wear, weight * 0.06) << nits;
    }
  }
}

TEST(BicBrightnessLevels, PictureIsNeverDimmedBelowTwoPercent) {
  BicParams params = kPanel;
  params.level_factors = {0, 0};
  for (u32 i = 0; i < 16; ++i) {
    params.level_factor.levels[i] = (i + 1) * 10 << 16;
    params.level_factor.values[i] = i / 15.0f;
  }
  const struct {
    double nits, dimming;
  } cases[] = {{5, 1}, {10, 1}, {11, 0.02}, {85, 0.5}, {160, 1}, {500, 1}};
  for (const auto& [nits, dimming] : cases) {
    const BicBrightnessLevels levels = BicBrightnessLevels::at(params, nits);
    EXPECT_NEAR(levels.dimming, dimming, 1e-6) << nits;
    EXPECT_NEAR(levels.relative_level, nits / dimming / 1000, 1e-5);
  }
}

TEST(BicBrightnessLevels, HottestBrightestFrameCausesTheMaximumWear) {
  const BicWearByTemperatureTable heat = bic_wear_by_temperature_table(kPanel);
  EXPECT_EQ(heat[1][15], 32u);  // at 30 degrees
  EXPECT_EQ(heat[1][20], 53u);  // at 40 degrees
  EXPECT_EQ(heat[1][32], 127u);
  // The result is in units of 1 / 32 of the full load. The highest temperature multiplies the full load by 127 / 32.
  EXPECT_NEAR(bic_max_exposure_per_frame(kPanel, 1000), 127, 1e-4);
  EXPECT_NEAR(bic_max_exposure_per_frame(kPanel, 650), std::floor(std::pow(0.65, 1.5) * 32 + 0.5) * 127 / 32,
              1e-4);
}

TEST(BicBrightnessLevels, WearIsZeroIfThePanelsAgeingParametersAreMissing) {
  EXPECT_EQ(bis_weight({}, BicBrightnessLevels::at({}, 100), 0), 0);
  EXPECT_EQ(bic_max_exposure_per_frame({}, 650), 0);
}
}  // namespace
