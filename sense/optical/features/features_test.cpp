// needs: sense/variants/first_generation/optical/feature_profiles.cpp
#include "sense/optical/features/features.h"

#include <gtest/gtest.h>

#include "sense/accelerometer/motion.h"
#include "sense/optical/reports.h"

static u32 reports;
void optical_report_send(const void*, u32) { ++reports; }
accel_motion accel_latest_motion() { return {}; }

// At 64 frames per second, the first report follows after 400 frames, in which the filters settle, and a window of 512
// frames. Frames of an earlier measurement must not count.
TEST(OpticalFeatures, ExcludeFramesOfEarlierMeasurements) {
  constexpr u16 kCode = 9;
  constexpr u32 kFirstReport = 912;
  const FrameContext context{.running = 1 << 2, .enabled = 1 << 6};
  const auto measure = [&](u32 frames) {
    reports = 0;
    for (u32 i = 0; i < frames; ++i) {
      u32 status = i + 1 == frames ? kFrameEndsHeartRateMode : 0;
      if (i == 0) status = kFrameStartsHeartRateMode;
      const OpticalSample sample{.rate = 64, .status = static_cast<u16>(status), .flags = kSampleValid};
      optical_features_step({.time = 0,
                             .samples = {&sample, 1},
                             .codes = {&kCode, 1},
                             .context = context,
                             .motion = {},
                             .temperature = 0});
    }
    return reports;
  };
  for (u32 i = 0; i < 3; ++i) EXPECT_EQ(measure(kFirstReport - 1), 0u) << i;
  EXPECT_EQ(measure(kFirstReport + 1), 1u);
}

// While slow measurements run, features are calculated only for them. When they end, the calculation must resume for a
// heart-rate measurement that still runs.
TEST(OpticalFeatures, HeartRateReportsContinueWhenAnotherAlgorithmStops) {
  constexpr u16 kCode = 9;
  constexpr u32 kHeartRate = 1 << 6, kSlow = 1 << 13;
  const auto measure = [&](u32 frames, u32 enabled, u32 first_status) {
    for (u32 i = 0; i < frames; ++i) {
      const OpticalSample sample{
          .rate = 64, .status = static_cast<u16>(i == 0 ? first_status : 0), .flags = kSampleValid};
      const FrameContext context{.running = 1 << 2, .enabled = enabled};
      optical_features_step({.time = 0,
                             .samples = {&sample, 1},
                             .codes = {&kCode, 1},
                             .context = context,
                             .motion = {},
                             .temperature = 0});
    }
  };
  measure(1, kSlow, kFrameStartsVandrelMode);
  measure(1, kSlow | kHeartRate, kFrameStartsHeartRateMode);
  measure(1, kSlow | kHeartRate, kFrameEndsVandrelMode);
  reports = 0;
  measure(1000, kHeartRate, 0);
  EXPECT_EQ(reports, 1u);
}
