// needs: images/sensefw_wx72
// Checks the heart rate that the firmware reports for a simulated wrist.
#include "host/sense/heart_rate.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

#include "host/sense/machine.h"
#include "sense/accelerometer/reports.h"
#include "sense/heart_rate/scheduler/history.h"

namespace {
using Bytes = host::SensingHost::Bytes;

struct HeartRateTest : testing::Test {
  HeartRateTest() {
    machine.session.boot();
    machine.session.run_until(
        [&] { return host.devices.contains(kTelurix) && host.devices.contains(kOptical); });
    EXPECT_EQ(host.set(kComm, kSetWakeMode, {kWakeByNotification}).status, IoStatus::ok);
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
  }
  void set(u8 report, const Bytes& data, IoStatus wanted = IoStatus::ok) {
    EXPECT_EQ(host.set(kTelurix, report, data).status, wanted) << std::hex << int{report};
  }
  Bytes get(u8 report) { return host.get(kTelurix, report).data; }

  host::SensingMachine machine{"sensefw_wx72"};
  host::SensingHost& host = machine.host;
};
constexpr u8 kMode = 0x00, kContinuous = 1, kBeats = 6;
}  // namespace

TEST_F(HeartRateTest, FollowsThePulseFromRestToARun) {
  machine.skin.pulse = [](double seconds) { return seconds < 12 ? 60 : 130; };
  host::HeartRateMeter meter;
  host.on_report = [&](const host::SensingReport& report) {
    if (const auto beat = host::heart_beat(report)) meter.add(*beat);
  };
  set(kMode, {kBeats});
  machine.session.run_for(12 * soc::kSecond);
  EXPECT_EQ(get(kMode), Bytes{kBeats});
  EXPECT_NEAR(meter.beats_per_minute(), 60, 1);
  machine.session.run_for(8 * soc::kSecond);
  EXPECT_NEAR(meter.beats_per_minute(), 130, 3);
  set(kMode, {0});
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(get(kMode), Bytes{0});
}

// When the wearer steps into the sun, the firmware changes the LEDs' current and resets the filters of the light. The
// first value after the reset must not count as a beat.
TEST_F(HeartRateTest, ReportsNoFalseBeatAfterAChangeOfTheLeds) {
  constexpr double kPulse = 84;
  machine.skin.pulse = [](double) { return kPulse; };
  std::vector<double> beats;
  host.on_report = [&](const host::SensingReport& report) {
    if (const auto beat = host::heart_beat(report)) beats.push_back(beat->time);
  };
  set(kMode, {kBeats});
  machine.session.run_for(5 * soc::kSecond);
  machine.skin.daylight = 0.8;
  machine.session.run_for(7 * soc::kSecond);
  ASSERT_GE(beats.size(), 10u);
  for (const double beat : beats)
    EXPECT_NEAR(std::remainder(beat - beats.back(), 60 / kPulse), 0, 0.15) << beat;
}

TEST_F(HeartRateTest, ContinuousMeasurementFindsTheHeartRate) {
  machine.skin.pulse = [](double) { return 84; };
  std::optional<host::HeartRate> last;
  host.on_report = [&](const host::SensingReport& report) {
    if (const auto rate = host::heart_rate(report)) last = rate;
  };
  set(kMode, {kContinuous});
  machine.session.run_for(32 * soc::kSecond);
  ASSERT_TRUE(last);
  EXPECT_NEAR(last->beats_per_minute, 84, 4);
  EXPECT_GT(last->confidence, 0.06);

  // In sunlight, gain control adjusts the LEDs, and the measurement starts again. Until it has a new result, the host
  // must not receive the earlier heart rate as a reliable one.
  last.reset();
  machine.skin.daylight = 2.5;
  machine.session.run_for(16 * soc::kSecond);
  ASSERT_TRUE(last);
  EXPECT_EQ(last->confidence, 0);
  constexpr u32 kSlot = 5, kRegistersPerSlot = 12, kLedCurrent = 1;
  EXPECT_GT(machine.optical_front_end->get(1, kSlot * kRegistersPerSlot + kLedCurrent) & 0xFF, 100)
      << "in strong daylight, the LED has to be bright";
}

// Under trees, sun and shade alternate. If gain control interrupted the measurement in each shadow, the host would not
// receive the new heart rate.
TEST_F(HeartRateTest, ContinuousMeasurementContinuesInBriefShade) {
  machine.skin.daylight = 0.6;
  set(kMode, {kContinuous});
  machine.session.run_for(18 * soc::kSecond);
  std::vector<u32> rates;
  host.on_report = [&](const host::SensingReport& report) {
    if (const auto rate = host::heart_rate(report)) rates.push_back(rate->beats_per_minute);
  };
  machine.skin.daylight = soc::Skin{}.daylight;
  machine.skin.pulse = [](double) { return 110; };
  machine.session.run_for(16 * soc::kSecond);
  ASSERT_GE(rates.size(), 3u) << "one every five seconds";
  EXPECT_NEAR(rates.back(), 110, 8);
}

// Movements shift the tissue under the watch, which changes the light: less than the pulse during a walk, but more during
// a run. The limits for the mean errors are those that the trained network achieves.
TEST_F(HeartRateTest, ContinuousMeasurementFollowsAWalkAndARun) {
  constexpr double kRun = 38;       // when the run starts, in seconds
  constexpr double kSettling = 20;  // seconds until results are evaluated
  struct Part {
    double pulse, max_error;
    u32 results = 0;
    double errors = 0;
  } walk{.pulse = 104, .max_error = 4}, run{.pulse = 148, .max_error = 8};
  machine.skin.pulse = [&](double seconds) { return seconds < kRun ? walk.pulse : run.pulse; };
  machine.start_movements(
      {{soc::Wrist::lowered, 1}, {soc::Wrist::walking, kRun - 1}, {soc::Wrist::running, 60}});
  host.on_report = [&](const host::SensingReport& report) {
    const auto rate = host::heart_rate(report);
    const double time = static_cast<double>(report.time) / soc::kSecond;
    if (!rate || time < kSettling || (time > kRun && time < kRun + kSettling)) return;
    Part& part = time < kRun ? walk : run;
    ++part.results;
    part.errors += std::abs(rate->beats_per_minute - part.pulse);
  };
  set(kMode, {kContinuous});
  machine.session.run_for(72 * soc::kSecond);
  for (const Part& part : {walk, run}) {
    ASSERT_GE(part.results, 3u);
    EXPECT_LT(part.errors / part.results, part.max_error) << "at " << part.pulse << " beats per minute";
  }
}

// After three minutes of walking without a valid heart rate, the firmware sends the light to the host, until the host
// has decided whether it shows a pulse.
TEST_F(HeartRateTest, SendsLightWhileAWalkersHeartRateIsMissing) {
  constexpr u8 kGapBudget = 0x86, kVerdict = 0x9A, kEpisodeStart = 0x92, kEpisodeEnd = 0x93, kLight = 0x98;
  constexpr double kStepsPerSecond = 1.9;
  constexpr u8 kWalks = 3;
  machine.skin.pulse_depth = 0;
  machine.always_on.acceleration = [](double seconds) {
    return host::AlwaysOnProcessor::Acceleration{
        0, 0, 1 + 0.3 * std::sin(2 * std::numbers::pi * kStepsPerSecond * seconds)};
  };
  machine.always_on.activity = [](double seconds) {
    return host::AlwaysOnProcessor::Activity{kWalks, static_cast<u32>(kStepsPerSecond * seconds)};
  };
  std::map<u8, u32> reports;
  host.on_report = [&](const host::SensingReport& report) {
    if (report.interface == kTelurix) ++reports[report.bytes[0]];
  };
  set(kGapBudget, {100, 0});
  set(kMode, {kContinuous});
  machine.session.run_for(180 * soc::kSecond);
  EXPECT_EQ(reports[kEpisodeStart], 0u);
  machine.session.run_for(15 * soc::kSecond);
  EXPECT_EQ(reports[kEpisodeStart], 1u);
  EXPECT_GT(reports[kLight], 0u);
  set(kVerdict, {0});
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(reports[kEpisodeEnd], 1u);
}

// The host can request up to 18 hours between spot measurements, which are longer measurements at rest.
TEST_F(HeartRateTest, FirstSpotMeasurementWaitsForALongPeriod) {
  constexpr u8 kSpotPeriod = 0x80, kSpotKind = 0x8E, kByTachogram = 1, kMeasurementStarts = 0x92;
  constexpr u32 kSeconds = 256 * 60;
  set(kMode, {kContinuous});
  set(kSpotKind, {kByTachogram});
  set(kSpotPeriod, {kSeconds & 0xFF, kSeconds >> 8});
  machine.session.run_for(80 * soc::kSecond);
  EXPECT_TRUE(std::ranges::none_of(host.reports, [](const host::SensingReport& report) {
    return report.interface == kTelurix && report.bytes[0] == kMeasurementStarts;
  }));
}

TEST_F(HeartRateTest, SendsWristMotionDiagnosticsIfTheHostEnablesThem) {
  constexpr u8 kMotion = 0x04, kDiagnostics = 0x06, kClassifier = 0x0E, kScore = 0x51, kSampling = 0x53;
  constexpr std::size_t kRuns = 19, kPeriods = 14;
  Bytes runs, periods;
  host.on_report = [&](const host::SensingReport& report) {
    if (report.interface != kTelurix) return;
    if (report.bytes[0] == kScore) runs.push_back(report.bytes.at(kRuns));
    if (report.bytes[0] != kSampling) return;
    EXPECT_EQ(report.bytes.at(kPeriods), report.bytes.at(kPeriods + 1));
    periods.push_back(report.bytes[kPeriods]);
  };
  set(kDiagnostics, {3});
  set(kClassifier, {1});
  set(kMotion, {1});
  machine.session.run_for(10'100 * soc::kMillisecond);
  EXPECT_EQ(runs, Bytes(4, 1));
  EXPECT_EQ(periods, (Bytes{1, 0, 1, 0, 1, 0, 1, 0, 1, 0})) << "each second begins another one";
}

TEST_F(HeartRateTest, CountsMissedMotionSamples) {
  constexpr u8 kMotion = 0x04, kStatistics = 0x68;
  const auto lose = [&](u32 samples, soc::Time time) {
    machine.always_on.lost_samples = samples;
    machine.session.run_for(time);
  };
  set(kMotion, {1});
  lose(0, soc::kSecond);
  lose(3, 1500 * soc::kMillisecond);
  lose(1, 100 * soc::kMillisecond);
  lose(1, 2 * soc::kSecond);
  set(kMotion, {0});
  lose(0, soc::kSecond);  // while the stream is off, no samples are missed
  set(kMotion, {1});
  lose(0, soc::kSecond);
  const Bytes answer = host.get(kComm, kStatistics).data;
  ASSERT_EQ(answer.size(), sizeof(accel_svc_statistics));
  const auto statistics = host::value_at<accel_svc_statistics>(answer, 0);
  EXPECT_EQ(statistics.gaps, 3u);
  EXPECT_EQ(statistics.missed, 5u);
  EXPECT_EQ(statistics.missed_by_number[0], 2u) << "one or two at once";
  EXPECT_EQ(statistics.missed_by_number[1], 1u);
  EXPECT_EQ(statistics.max_gaps, 2) << "in a second";
  EXPECT_EQ(statistics.max_missed, 3);
  EXPECT_EQ(statistics.overflows, 0u);
}

TEST_F(HeartRateTest, RejectsInvalidSettings) {
  const struct {
    u8 report;
    Bytes data;
    IoStatus status;
    Bytes then;  // expected beginning of the report's value afterwards
  } kCases[] = {
      {kMode, {14}, IoStatus::bad_argument, {0}},
      {kMode, {3}, IoStatus::not_permitted, {0}},
      {0x04, {2}, IoStatus::bad_argument, {0}},
      {0x07, {0, 100, 0, 5}, IoStatus::not_permitted, {0, 229, 100, 5, 1, 234, 70, 10}},
      {0x07, {1, 100, 50, 40}, IoStatus::ok, {0, 229, 100, 5, 1, 100, 50, 40}},
      {0x60, {1, 2, 1}, IoStatus::error, {1, 0, 1}},
      {0x6B, {3, 2, 1}, IoStatus::error, {0, 4, 1}},
      {0x70, {1, 180, 0}, IoStatus::ok, {1, 180, 0}},
      {0x7A, {1}, IoStatus::not_permitted, {1}},
      {0x80, {0x58, 2}, IoStatus::ok, {0x58, 2}},
      {0x89, {2, 1, 1, 2, 3, 2}, IoStatus::error, {0, 1, 1, 2, 0, 2}},
      {0x8C, {1}, IoStatus::error, {0, 0, 0, 0, 1, 1, 1, 1, 1}},
      {0x8E, {2}, IoStatus::ok, {2}},
      {0x8F, {1, 3, 2}, IoStatus::error, {1, 1, 2, 1}},
      {0x90, {6, 0}, IoStatus::bad_argument, {0, 0}},
      {0x94, {1}, IoStatus::ok, {1}},
      {0x94, {3}, IoStatus::error, {1}},
      {0x95, {50}, IoStatus::ok, {50, 40}},
      {0x95, {50, 45, 1}, IoStatus::bad_argument, {50, 40}},
      {0x9A, {2}, IoStatus::error, {2}},
      {0x9A, {1}, IoStatus::ok, {1}},
  };
  for (const auto& [report, data, status, then] : kCases) {
    set(report, data, status);
    Bytes read = get(report);
    ASSERT_GE(read.size(), then.size()) << std::hex << int{report};
    read.resize(then.size());
    EXPECT_EQ(read, then) << std::hex << int{report};
  }
  EXPECT_EQ(host.get(kTelurix, 0x44).status, IoStatus::unsupported);
}

TEST_F(HeartRateTest, ChangingTheLowRateThresholdPreservesPastHeartRates) {
  constexpr u8 kRecords = 0x89, kLowChannel = 0x94, kRecord = 0x90;
  constexpr std::size_t kSnapshot = 22;
  std::ptrdiff_t known = 0;
  host.on_report = [&](const host::SensingReport& report) {
    if (report.interface != kTelurix || report.bytes[0] != kRecord) return;
    const auto& rates = host::value_at<HistorySnapshot>(report.bytes, kSnapshot).heart_rates;
    known = std::ranges::count_if(rates, [](u8 rate) { return rate != 0; });
  };
  set(kRecords, {0, 0, 0, 0, 2, 2, 2});
  set(kMode, {kContinuous});
  machine.session.run_for(23 * soc::kSecond);
  EXPECT_EQ(known, 4);
  set(kLowChannel, {1});
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_EQ(known, 5);
}

TEST_F(HeartRateTest, RejectsInvalidCalibrations) {
  Bytes light{0xA5, 1, 16, 0, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  EXPECT_EQ(host.set_property(kTelurix, "cal-TeLT", light), IoStatus::error);
  light[4] = 3;
  EXPECT_EQ(host.set_property(kTelurix, "cal-TeLT", light), IoStatus::ok);
  EXPECT_EQ(host.set_property(kTelurix, "board-rev", u32{7}), IoStatus::ok);
  EXPECT_EQ(get(0xF0)[6], 7);
  constexpr u8 kSetProperty = 0xB2, kGetProperty = 0xB3;
  EXPECT_EQ(host.set(kComm, kGetProperty, {kTelurix, 2, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kComm, kGetProperty).data, (Bytes{kTelurix, 2, 0, 4, 0, 0, 0}));
  EXPECT_EQ(host.set(kComm, kSetProperty, {kTelurix, 2, 0, 9, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kComm, kSetProperty, {kTelurix, 3, 0, 9, 0, 0, 0}).status, IoStatus::error);
}
