// needs: sense/heart_rate/algorithms sense/variants/first_generation/heart_rate
// Tests the heart-rate algorithms without the optical software in sense/optical, which usually calls them: the tests
// pass frames to the algorithms and check their reports. The Variance Arbiter measures the heart rate continuously, and
// the Tachogram finds the time of each beat.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "sense/accelerometer/motion.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/heart_rate/native/reports.h"
#include "sense/heart_rate/native/wrist.h"
#include "sense/variants/first_generation/heart_rate/variance_arbiter.h"

namespace {
u32 gain_clients;
u16 shared_rate = 64;
std::vector<u8> channel_record;  // the latest kChannelRecord for the host

template <typename T>
T field(const std::vector<u8>& report, std::size_t offset) {
  T value;
  std::memcpy(&value, &report.at(offset), sizeof value);
  return value;
}

struct Algorithms : ::testing::Test {
  Algorithms() { reports.clear(); }
  static std::vector<std::vector<u8>> reports_of(u8 id) {
    std::vector<std::vector<u8>> found;
    for (const auto& report : reports)
      if (report[0] == id) found.push_back(report);
    return found;
  }
  static void start(optical_alg_desc& algorithm, SimulatedWrist& wrist) {
    optical_alg_requirement needs;
    EXPECT_EQ(algorithm.configure(&needs, 1), 0u);
    EXPECT_NE(needs.requests, 0u);
    EXPECT_EQ(algorithm.start(), 0u);
    EXPECT_EQ(algorithm.start(), 2u);
    EXPECT_NE(gain_clients, 0u);
    wrist.run(algorithm, 1);
    // The algorithm ignores frames until one has the flag kFrameStartsHeartRateMode.
    EXPECT_TRUE(reports.empty());
    wrist.begin();
  }
  static void stop(optical_alg_desc& algorithm, SimulatedWrist& wrist) {
    wrist.add_sample_status(kFrameEndsHeartRateMode);
    wrist.results.clear();
    wrist.run(algorithm, 1);
    EXPECT_EQ(wrist.results.back(), 2u);
    EXPECT_EQ(algorithm.stop(), 0u);
    EXPECT_EQ(algorithm.stop(), 1u);
    EXPECT_EQ(gain_clients, 0u);
  }
};
}  // namespace

u8 heart_rate_diagnostics[kHeartRateDiagnosticCount], tachogram_diagnostics[3], drossel_diagnostics[2];
HeartRateStatistics heart_rate_statistics;
u16 optical_shared_sample_rate() { return shared_rate; }
void accel_discard_samples() {}
void agc_client_enable(u32 client, u32 on) {
  gain_clients = on ? gain_clients | 1u << client : gain_clients & ~(1u << client);
}
u32 telurix_bulk_send(BulkRecordType type, u64, const void* data, u32 length) {
  const u8* const bytes = static_cast<const u8*>(data);
  if (type == kChannelRecord) channel_record.assign(bytes, bytes + length);
  return 0;
}
u32 telurix_result_report_send(const ArbiterResult& result) {
  return telurix_report_route(&result, sizeof result);
}

TEST_F(Algorithms, TachogramFindsTheSameBeatsAtBothSampleRates) {
  for (const u16 rate : {64, 256}) {
    reports.clear();
    SimulatedWrist wrist(rate);
    wrist.pulse.beats_per_minute = 90;
    start(tachogram, wrist);
    const u64 begin = wrist.head.time + sensing_second / rate - sensing_second / 256;
    wrist.run(tachogram, 300);
    const auto beats = reports_of(0x88);
    ASSERT_GT(beats.size(), 400u);
    const u32 first = field<u32>(beats[5], 12), last = field<u32>(beats.back(), 12);
    EXPECT_NEAR(60. * 256 * static_cast<double>(beats.size() - 6) / (last - first), 90, 0.5) << rate;
    EXPECT_EQ(beats.back()[33], 1);
    const auto results = reports_of(0x89);
    EXPECT_NEAR(static_cast<double>(results.size()), 299, 2);
    EXPECT_EQ(field<s16>(results.back(), 43), 0);
    EXPECT_EQ(field<u16>(results.back(), 45), 0);  // no missing samples
    const u32 elapsed = field<u32>(results.back(), 12);
    EXPECT_NEAR(elapsed / 256., 300, 2);
    EXPECT_GE(field<u64>(results.back(), 3), begin + elapsed * sensing_second / 256)
        << "its own frame's time";
    EXPECT_NEAR(field<s32>(results.back(), 19) / 65536., 32, 1) << "32 samples of 1 g";
    stop(tachogram, wrist);
  }
}

// While gain control adjusts the LEDs, the Tachogram ignores the frames. The times of later beats must include this
// gap.
TEST_F(Algorithms, TachogramBeatTimesStayCorrectAfterGainAdjustments) {
  for (const u16 rate : {64, 256}) {
    reports.clear();
    SimulatedWrist wrist(rate);
    start(tachogram, wrist);
    const auto last_beat = [&](float seconds) {
      wrist.run(tachogram, seconds);
      return field<u32>(reports_of(0x88).back(), 12) / 256.;
    };
    const double before = last_beat(20);
    wrist.context.gain_flags = 1 << 2;
    wrist.run(tachogram, 0.25f);
    wrist.context.gain_flags = 0;
    const double beats = last_beat(20) - before;  // one beat per second
    EXPECT_NEAR(beats, std::round(beats), 0.03) << rate;
    EXPECT_GT(field<u16>(reports_of(0x89)[19], 45) + field<u16>(reports_of(0x89)[20], 45), 60) << rate;
    stop(tachogram, wrist);
  }
}

TEST_F(Algorithms, VarianceArbiterReportsEveryFiveSeconds) {
  SimulatedWrist wrist(8);
  start(variance_arbiter, wrist);
  wrist.run(variance_arbiter, 61);
  EXPECT_EQ(reports.size(), 12u);
  EXPECT_NEAR(reports.back()[17], 60, 3);
  EXPECT_EQ(reports.back()[20], 1);  // the wrist rests, so the rate is valid
  EXPECT_EQ(wrist.context.outcome & kOutcomeContinuousMeasurement, kOutcomeContinuousMeasurement);
  wrist.context.gain_flags = 1 << 23;
  wrist.run(variance_arbiter, 20);
  EXPECT_EQ(reports.size(), 12u);
  wrist.context.gain_flags = 0;
  stop(variance_arbiter, wrist);
}

TEST_F(Algorithms, VarianceArbiterIncludesTheLastFrameOfAMeasurement) {
  SimulatedWrist wrist(8);
  start(variance_arbiter, wrist);
  wrist.run(variance_arbiter, 4.875f);
  wrist.add_sample_status(kFrameEndsHeartRateMode);
  wrist.run(variance_arbiter, 0.125f);
  EXPECT_EQ(reports.size(), 1u);
  stop(variance_arbiter, wrist);
}

TEST_F(Algorithms, DrosselSendsSixteenRowsPerReport) {
  SimulatedWrist wrist(64);
  start(drossel, wrist);
  wrist.add_sample_status(kFrameRestarted);
  wrist.run(drossel, 10);
  ASSERT_EQ(reports.size(), 40u);
  EXPECT_EQ(reports[0].size(), 790u);
  EXPECT_EQ(field<u32>(reports[0], 22), 0x182u);
  EXPECT_EQ(field<u32>(reports[0], 22 + 48), 0x100u);
  const float difference = field<float>(reports[0], 26), second_value = field<float>(reports[0], 34);
  EXPECT_LT(difference, 0) << "the LED is on during the second measurement";
  EXPECT_NEAR(difference + second_value, 2 * 20'000 * kLightPerAdcCount, 0.001)
      << "daylight on two photodiodes";
  EXPECT_EQ(drossel_elapsed_seconds(), 10u);
  drossel_reset_elapsed_seconds();
  EXPECT_EQ(drossel_elapsed_seconds(), 0u);
  wrist.context.enabled = 1 << 15;
  wrist.run(drossel, 2);
  EXPECT_EQ(field<u32>(reports.back(), 22), 0x600u);
  EXPECT_EQ(field<float>(reports.back(), 22 + 36), 65536.f);
  wrist.add_sample_status(kFrameRestarted);
  wrist.run(drossel, 0.25f);
  EXPECT_EQ(field<u32>(reports.back(), 22), 0x680u) << "the wrist has moved on all the same";
  stop(drossel, wrist);
}

TEST_F(Algorithms, BandPassStreamSendsOneReportPerSecond) {
  SimulatedWrist wrist(256);
  start(band_pass, wrist);
  wrist.run(band_pass, 10);
  ASSERT_EQ(reports.size(), 10u);
  EXPECT_EQ(reports[0].size(), 657u);
  EXPECT_EQ(heart_rate_statistics.milliseconds_at_256, 10'000u);
  wrist.head.number = (wrist.head.number + 100) & 0xFFFF;
  wrist.run(band_pass, 1);
  EXPECT_EQ(heart_rate_statistics.missing_samples, 100u);
  stop(band_pass, wrist);
}

// The host can replay frames with any rate.
TEST_F(Algorithms, BandPassStreamSendsNothingAtUnsupportedSampleRates) {
  for (const u16 rate : {32, 95, 100, 512}) {
    SimulatedWrist wrist(rate);
    start(band_pass, wrist);
    wrist.run(band_pass, 3);
    EXPECT_TRUE(reports.empty()) << rate;
    stop(band_pass, wrist);
  }
}

// Blood absorbs light, so the reflected light has a minimum at each beat. The stream inverts it.
TEST_F(Algorithms, BandPassStreamShowsBeatsAsMaxima) {
  constexpr u32 kRowCount = 32;
  constexpr std::size_t kFirstRow = 17, kRowSize = 20;
  SimulatedWrist wrist(64);
  wrist.pulse.beats_per_minute = 120;  // at 2 Hz, the phase shift of the stream's filter is 0
  start(band_pass, wrist);
  wrist.run(band_pass, 10);
  double product = 0, light[kRowCount], mean = 0;
  for (double& row : light) {
    wrist.run(band_pass, 1.f / kRowCount);
    row = wrist.samples[0].second_value;
    mean += row / kRowCount;
  }
  for (u32 i = 0; i < kRowCount; ++i)
    product += (light[i] - mean) * field<s32>(reports.back(), kFirstRow + kRowSize * i);
  EXPECT_LT(product, 0);
  stop(band_pass, wrist);
}

// The code of a sample identifies its measurement and photodiode. The test's frames contain samples with the codes 0 to
// 39, 92 and 94, in this order. The expected values are the samples' positions in the frame.
TEST_F(Algorithms, ReportWhichSamplesOfAFrameTheyUse) {
  heart_rate_diagnostics[kChannelRecords] = 1;
  tachogram_diagnostics[kTachogramChannelRecords] = drossel_diagnostics[kDrosselChannelRecords] = 1;
  const struct {
    optical_alg_desc& algorithm;
    std::vector<u8> samples;
  } kCases[] = {{variance_arbiter, {40, 41, 0, 0, 0, 0, 0, 0}},
                {band_pass, {9, 10, 9, 10, 16, 19, 16, 19}},
                {tachogram, {4, 5, 9, 10, 14, 15, 19, 16}},
                {drossel, {9, 10, 19, 16, 1, 2, 3, 0}}};
  for (const auto& [algorithm, samples] : kCases) {
    SimulatedWrist wrist(64);
    start(algorithm, wrist);
    wrist.run(algorithm, 0.1f);
    EXPECT_EQ(std::vector(&channel_record[5], &channel_record[5 + samples.size()]), samples)
        << +algorithm.alg_id;
    stop(algorithm, wrist);
  }
}
