// needs: sense/skin_contact/vandrel/vandrel_measurement.cpp
#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <vector>

#include "sense/optical/algorithm.h"
#include "sense/skin_contact/vandrel/vandrel.h"
#include "sense/skin_contact/vandrel/vandrel_cycle.h"

static std::vector<VandrelMeasurementRow> rows;
static u8 largest_gain;  // as reported at the start of the measurement
VandrelSettings vandrel_settings;
void agc_client_enable(u32, u32) {}
u16 optical_shared_sample_rate() { return 256; }
void vandrel_report_motion(const WristMotion&) {}
u32 vandrel_diag_send(u32, u64, const void*, u32) { return 0; }
u32 vandrel_report_send(const void* report, u32) {
  constexpr u32 kHead = 3;
  const u8* const bytes = static_cast<const u8*>(report);
  if (*bytes == 0x01) std::memcpy(&rows.emplace_back(), bytes + kHead, sizeof(VandrelMeasurementRow));
  if (*bytes == 0x02) largest_gain = bytes[74];
  return 0;
}

namespace {
struct VandrelMeasurement : testing::Test {
  VandrelMeasurement() {
    rows.clear();
    EXPECT_EQ(vandrel_measurement.start(), 0u);
  }
  ~VandrelMeasurement() override { vandrel_measurement.stop(); }

  void add(u16 code, const OpticalSample& sample) {
    codes.push_back(code);
    samples.push_back(sample);
    samples.back().status = kFrameStartsVandrelMode;
  }
  void add(u16 first, u16 end, u16 rate) {
    for (u16 code = first; code < end; ++code) add(code, {.rate = rate, .flags = kSampleValid, .gain = 3});
  }
  void process() {
    vandrel_measurement.process({head, samples, codes, motion, requests, context});
    ++head.number;
  }

  std::vector<u16> codes;
  std::vector<OpticalSample> samples;
  std::vector<MotionSample> motion = std::vector<MotionSample>(9);
  FrameSection head{};
  FrameContext context{};
  u64 requests = 0x380;
};
constexpr u16 kOwnCodes = 52;
}  // namespace

// Frames can contain measurements of other algorithms, such as the lights for skin contact.
TEST_F(VandrelMeasurement, IgnoresClippedSamplesOfOtherAlgorithms) {
  constexpr u16 kLightCheck = 96;
  add(0, kOwnCodes, 256);
  add(kLightCheck, {.rate = 256, .flags = kSampleClipped, .gain = 3});
  for (u32 i = 0; i < 40; ++i) process();
  ASSERT_GE(rows.size(), 10u);
  for (const VandrelMeasurementRow& row : rows)
    EXPECT_FALSE(row.flags & (VandrelMeasurementRow::kHasClippedSamples | VandrelMeasurementRow::kLastRow));
  EXPECT_FALSE(vandrel_window_is_complete());
}

TEST_F(VandrelMeasurement, ReportsTheLargestGainOfAllSamples) {
  add(0, kOwnCodes, 64);
  samples[0].gain = 6;
  process();
  EXPECT_EQ(largest_gain, 6);
}

// If gain control has selected the slow rate, only the first of four frames contains the pulse. Until the heart rate's
// fast mode ends, all frames contain it.
TEST_F(VandrelMeasurement, SendsARowForFourFramesAlsoWithASlowPulse) {
  requests = 0x340;
  for (u32 i = 0; i < 40; ++i) {
    const bool has_fast_mode = i < 20;
    codes.clear();
    samples.clear();
    add(0, kPulseSampleCodes[0], 256);
    if (has_fast_mode || i % 4 == 0) add(kPulseSampleCodes[0], kFirstRedSampleCode, has_fast_mode ? 256 : 64);
    if (i % 2 == 1) add(kFirstRedSampleCode, kOwnCodes, 128);
    process();
  }
  EXPECT_EQ(rows.size(), 10u);
}

// Continuous measurements do not end after a disturbance. The count of missing data begins anew after 960 rows.
TEST_F(VandrelMeasurement, ContinuousMeasurementRecoversFromMissingData) {
  constexpr u32 kContinuous = 13, kRows = 960, kDisturbed = 20;
  constexpr u32 kMissing =
      VandrelMeasurementRow::kTooManyIncompleteRows | VandrelMeasurementRow::kTooLittleMotionData;
  context.enabled = 1 << kContinuous;
  add(0, kOwnCodes, 256);
  while (rows.size() < kRows + 10) {
    const bool is_disturbed = rows.size() < kDisturbed;
    for (OpticalSample& sample : samples) sample.flags = is_disturbed ? kSampleUnreliable : kSampleValid;
    motion[1].status = is_disturbed ? kMotionMissing : kMotionValid;
    process();
  }
  EXPECT_EQ(rows[0].flags & kMissing, 0u);
  EXPECT_EQ(rows[kDisturbed].flags & kMissing, kMissing);
  EXPECT_EQ(rows[kRows - 1].flags & kMissing, kMissing);
  EXPECT_EQ(rows[kRows].flags & kMissing, 0u);
  EXPECT_FALSE(vandrel_window_is_complete());
}
