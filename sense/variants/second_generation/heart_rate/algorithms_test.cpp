// needs: sense/heart_rate/algorithms sense/variants/second_generation/heart_rate
// Runs the second generation's algorithms without a front end: the tests feed them with frames and check their reports.
#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "sense/accelerometer/accelerometer.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/requests.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/heart_rate/native/reports.h"
#include "sense/heart_rate/native/wrist.h"
#include "sense/heart_rate/results/result.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/variants/second_generation/heart_rate/continuous.h"

namespace {
template <typename T>
T field(const std::vector<u8>& report, std::size_t offset) {
  T value;
  std::memcpy(&value, &report.at(offset), sizeof value);
  return value;
}

struct SecondGenerationHeartRate : ::testing::Test {
  SecondGenerationHeartRate() { reports.clear(); }
  static u64 start(optical_alg_desc& algorithm, SimulatedWrist& wrist) {
    optical_alg_requirement needs;
    EXPECT_EQ(algorithm.configure(&needs, 1), 0u);
    EXPECT_EQ(algorithm.start(), 0u);
    wrist.begin();
    return needs.requests;
  }
};
}  // namespace

u8 heart_rate_diagnostics[kHeartRateDiagnosticCount], tachogram_diagnostics[3], drossel_diagnostics[2];
HeartRateStatistics heart_rate_statistics;
FerraneSettings ferrane_settings;
constinit const HidRequests kSharedHeartRateRequests{};
u16 optical_shared_sample_rate() { return 64; }
void accel_svc_client_enable(u8, u32) {}
void accel_discard_samples() {}
void agc_client_enable(u32, u32) {}
u32 telurix_bulk_send(BulkRecordType type, u64, const void* data, u32 length) {
  std::vector<u8> record(1 + length, static_cast<u8>(type));
  std::memcpy(&record[1], data, length);
  return telurix_report_route(record.data(), 1 + length);
}
u32 telurix_result_report_send(const ArbiterResult& result) {
  return telurix_report_route(&result, sizeof result);
}

TEST_F(SecondGenerationHeartRate, ReportsTheHeartRateEveryFiveSeconds) {
  for (const float heart_rate : {58, 115}) {
    reports.clear();
    SimulatedWrist wrist(8);
    wrist.pulse.beats_per_minute = heart_rate;
    for (MotionSample& motion : wrist.motion) motion.x = motion.y = motion.z = 0;
    EXPECT_EQ(start(variance_arbiter, wrist), u64{2} << 32 | 1);
    wrist.run(variance_arbiter, 121);
    ASSERT_EQ(reports.size(), 24u);
    EXPECT_NEAR(reports.back()[17], heart_rate, 3);
    EXPECT_EQ(reports.back()[20], 1) << "not sure of " << heart_rate;
    wrist.context.gain_flags = 1 << 2;
    wrist.run(variance_arbiter, 20);
    EXPECT_EQ(reports.size(), 24u);
    wrist.context.gain_flags = 0;
    EXPECT_EQ(variance_arbiter.stop(), 0u);
  }
}

// The host can read when the continuous measurement of the heart rate last restarted.
TEST_F(SecondGenerationHeartRate, NewMeasurementBeginsOnlyAfterPausesOverFiveMinutes) {
  drossel_hr_reset();
  EXPECT_EQ(drossel_timestamps().restart, 0u);
  SimulatedWrist wrist(8);
  const auto measure = [&](u32 seconds) {
    start(variance_arbiter, wrist);
    wrist.run(variance_arbiter, 10);
    wrist.context.gain_flags = 1 << 2;  // gain control changes the light
    wrist.run(variance_arbiter, 1);
    wrist.context.gain_flags = 0;
    wrist.run(variance_arbiter, 10);
    EXPECT_EQ(variance_arbiter.stop(), 0u);
    wrist.head.time += seconds * sensing_second;
    return drossel_timestamps().restart;
  };
  const u64 first = wrist.head.time + sensing_second / wrist.rate;
  EXPECT_EQ(measure(200), first);
  EXPECT_EQ(measure(301), first) << "a short pause";
  const u64 second = measure(0);
  EXPECT_GT(second, first + 500 * sensing_second) << "a long pause";
  drossel_restart();
  EXPECT_GT(measure(0), second);
}

TEST_F(SecondGenerationHeartRate, SendsLightValuesOfThePhotodiodeSelectedByTheHost) {
  struct Case {
    u8 second_photodiode;
    u64 scan;
    u32 settling;
  };
  for (const auto& [second, scan, settling] : {Case{0, 0x2000, 1 << 16}, {1, 0x1000, 1 << 15}}) {
    reports.clear();
    ferrane_settings.contact.second_photodiode = second;
    SimulatedWrist wrist(64);
    EXPECT_EQ(start(drossel, wrist), scan << 32 | 4);
    wrist.context.enabled = 1 << 15;  // requests medians
    wrist.run(drossel, 2);
    ASSERT_EQ(reports.size(), 8u);
    const auto& block = reports.back();
    EXPECT_EQ(std::vector<u8>(&block[14], &block[22]), (std::vector<u8>{1, 1, 0, 0, 1, 1, 0, 0})) << "gains";
    EXPECT_EQ(field<u32>(block, 22), 0x600u);
    EXPECT_GT(field<float>(block, 26), 0);
    EXPECT_EQ(field<s32>(block, 22 + 36), 65536);
    wrist.context.gain_flags = settling;
    wrist.run(drossel, 1);
    EXPECT_EQ(reports.size(), 8u);
    EXPECT_EQ(drossel.stop(), 0u);
  }
}

TEST_F(SecondGenerationHeartRate, TachogramAndBandPassStreamSendTheirReports) {
  SimulatedWrist wrist(64);
  wrist.pulse.beats_per_minute = 90;
  EXPECT_EQ(start(tachogram, wrist), u64{32} << 32 | 4);
  wrist.run(tachogram, 60);
  const u64 beats =
      static_cast<u64>(std::ranges::count(reports, 0x88, [](const auto& report) { return report[0]; }));
  EXPECT_NEAR(static_cast<double>(beats), 90, 3);
  EXPECT_EQ(tachogram.stop(), 0u);
  reports.clear();
  EXPECT_EQ(start(band_pass, wrist), u64{16} << 32 | 4);
  wrist.run(band_pass, 10);
  EXPECT_EQ(reports.size(), 10u);
  EXPECT_EQ(band_pass.stop(), 0u);
}

// Missing motion samples are replaced with the latest values, because without motion data, light changes caused by
// motion cannot be distinguished from the pulse.
TEST_F(SecondGenerationHeartRate, BandPassStreamRepeatsMotionValuesWhenSamplesAreMissing) {
  constexpr std::size_t kMotion = 17 + 4, kFlags = 17 + 16;
  SimulatedWrist wrist(64);
  start(band_pass, wrist);
  wrist.run(band_pass, 3);
  EXPECT_EQ(field<u32>(reports.back(), kFlags), 0u);
  const s32 before = field<s32>(reports.back(), kMotion);
  wrist.motion[1] = {.status = kMotionMissing};
  wrist.run(band_pass, 3);
  EXPECT_EQ(field<u32>(reports.back(), kFlags), 0x80000u);
  EXPECT_EQ(field<s32>(reports.back(), kMotion), before);
  EXPECT_EQ(band_pass.stop(), 0u);
}

TEST_F(SecondGenerationHeartRate, ReportsClippedAndMissingSamplesOncePerSecond) {
  struct Case {
    optical_alg_desc& algorithm;
    u16 rate;
    std::array<u16, 4> clipped;  // clipped samples of each channel
  };
  heart_rate_diagnostics[kInvalidSampleCountRecords] = 1;
  for (const auto& [algorithm, rate, clipped] :
       {Case{variance_arbiter, 8, {8}}, {band_pass, 64, {64, 64, 64, 64}}}) {
    reports.clear();
    SimulatedWrist wrist(rate);
    start(algorithm, wrist);
    for (OpticalSample& sample : wrist.samples) sample.flags = kSampleClipped;
    wrist.run(algorithm, 1);
    const auto record =
        std::ranges::find(reports, u8{kInvalidSampleCountsRecord}, [](const auto& r) { return r[0]; });
    ASSERT_NE(record, reports.end()) << rate;
    EXPECT_EQ((field<std::array<u16, 4>>(*record, 1)), clipped);
    EXPECT_EQ(field<u16>(*record, 9), rate) << "missing, since a clipped sample is not used";
    EXPECT_EQ(algorithm.stop(), 0u);
  }
  heart_rate_diagnostics[kInvalidSampleCountRecords] = 0;
}

// Here, the second ends between two received frames: after four of ten lost frames. The frame that follows has an
// unusable sample, which belongs to the next second.
TEST_F(SecondGenerationHeartRate, BandPassStreamCountsUnusableSamplesInTheirOwnSecond) {
  constexpr u16 kRate = 64, kLost = 10, kLostInFirstSecond = 4;
  constexpr std::size_t kMissing = 9;
  heart_rate_diagnostics[kInvalidSampleCountRecords] = 1;
  SimulatedWrist wrist(kRate);
  start(band_pass, wrist);
  wrist.run(band_pass, float{kRate - kLostInFirstSecond} / kRate);
  wrist.head.number += kLost;
  for (OpticalSample& sample : wrist.samples) sample.flags = kSampleUnreliable;
  wrist.run(band_pass, 1.f / kRate);
  ASSERT_FALSE(reports.empty());
  EXPECT_EQ(reports[0].at(0), kInvalidSampleCountsRecord);
  EXPECT_EQ(field<u16>(reports[0], kMissing), kLostInFirstSecond);
  EXPECT_EQ(band_pass.stop(), 0u);
  heart_rate_diagnostics[kInvalidSampleCountRecords] = 0;
}

// The test's frames contain samples with the codes 0 to 39 in this order, so a sample's place in the frame is its code.
TEST_F(SecondGenerationHeartRate, DiagnosticReportsListTheSamplesUsedByEachAlgorithm) {
  constexpr std::size_t kCount = 2, kPlaces = 3, kSampleSize = 11;
  heart_rate_diagnostics[kChannelRecords] = 1;
  tachogram_diagnostics[kTachogramChannelRecords] = drossel_diagnostics[kDrosselChannelRecords] = 1;
  ferrane_settings.contact.second_photodiode = 1;
  const struct {
    optical_alg_desc& algorithm;
    std::vector<u8> samples;
  } kCases[] = {{variance_arbiter, {4, 5}},
                {band_pass, {8, 8, 26, 26}},
                {tachogram, {8, 11, 12, 15}},
                {drossel, {8, 31, 0, 1}}};
  for (const auto& [algorithm, samples] : kCases) {
    reports.clear();
    SimulatedWrist wrist(64);
    start(algorithm, wrist);
    wrist.run(algorithm, 0.1f);
    ASSERT_FALSE(reports.empty());
    const auto& record = reports.front();
    std::vector<u8> found;
    for (u32 i = 0; i < record.at(kCount); ++i) found.push_back(record.at(kPlaces + kSampleSize * i));
    EXPECT_EQ(found, samples) << +algorithm.alg_id;
    EXPECT_EQ(algorithm.stop(), 0u);
  }
  heart_rate_diagnostics[kChannelRecords] = 0;
  tachogram_diagnostics[kTachogramChannelRecords] = drossel_diagnostics[kDrosselChannelRecords] = 0;
}
