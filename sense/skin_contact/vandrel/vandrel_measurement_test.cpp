// needs: sense/skin_contact/vandrel/vandrel_measurement.cpp
#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <vector>

#include "sense/optical/algorithm.h"
#include "sense/skin_contact/vandrel/vandrel.h"
#include "sense/skin_contact/vandrel/vandrel_cycle.h"

static std::vector<VandrelRow> rows;
static u8 largest_gain;  // as reported at the start of the measurement
VandrelSettings vandrel_settings;
void agc_client_enable(u32, u32) {}
u16 optical_shared_rate() { return 256; }
void vandrel_report_motion(const WristRest&) {}
u32 vandrel_diag_send(u32, u64, const void*, u32) { return 0; }
u32 vandrel_report_send(const void* report, u32) {
  constexpr u32 kHead = 3;
  const u8* const bytes = static_cast<const u8*>(report);
  if (*bytes == 0x01) std::memcpy(&rows.emplace_back(), bytes + kHead, sizeof(VandrelRow));
  if (*bytes == 0x02) largest_gain = bytes[74];
  return 0;
}

// Frames can contain measurements of other algorithms, such as the lights for skin contact.
TEST(VandrelMeasurement, IgnoresClippedSamplesOfOtherAlgorithms) {
  constexpr u16 kOwnCodes = 52, kLightCheck = 96;
  std::vector<u16> codes;
  std::vector<OpticalSample> samples;
  const auto add = [&](u16 code, u16 flags) {
    codes.push_back(code);
    samples.push_back({.rate = 256, .status = kFrameBeginsVandrel, .flags = flags, .gain = 12});
  };
  for (u16 code = 0; code < kOwnCodes; ++code) add(code, kSampleValid);
  add(kLightCheck, kSampleClipped);
  const std::vector<MotionSample> motion(9);
  FrameSection head{};
  FrameContext context{};
  ASSERT_EQ(vandrel_measurement.start(), 0u);
  for (u32 i = 0; i < 40; ++i, ++head.number)
    vandrel_measurement.process({head, samples, codes, motion, 0, context});
  ASSERT_GE(rows.size(), 10u);
  for (const VandrelRow& row : rows) EXPECT_FALSE(row.flags & (VandrelRow::kIsFlagged | VandrelRow::kLast));
  EXPECT_FALSE(vandrel_window_is_complete());
  vandrel_measurement.stop();
}

TEST(VandrelMeasurement, ReportsTheLargestGainOfAllSamples) {
  std::vector<u16> codes(52);
  std::iota(codes.begin(), codes.end(), u16{0});
  std::vector<OpticalSample> samples(
      codes.size(), {.rate = 64, .status = kFrameBeginsVandrel, .flags = kSampleValid, .gain = 3});
  samples[0].gain = 6;
  const std::vector<MotionSample> motion(9);
  const FrameSection head{};
  FrameContext context{};
  ASSERT_EQ(vandrel_measurement.start(), 0u);
  vandrel_measurement.process({head, samples, codes, motion, 0, context});
  EXPECT_EQ(largest_gain, 6);
  vandrel_measurement.stop();
}
