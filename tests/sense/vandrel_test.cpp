// needs: images/sensefw_wx72
// Tests the slow measurements, both continuous and in episodes.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/sense/machine.h"
#include "sense/skin_contact/vandrel/vandrel_cycle.h"

namespace {
using Bytes = host::SensingHost::Bytes;

struct Vandrel : testing::Test {
  Vandrel() {
    machine.session.boot();
    machine.session.run_until(
        [&] { return host.devices.contains(kVandrel) && host.devices.contains(kOptical); });
    EXPECT_EQ(host.set(kComm, kSetWakeMode, {kWakeByNotification}).status, IoStatus::ok);
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
    host.on_report = [this](const host::SensingReport& report) {
      if (report.interface == kVandrel) reports[report.bytes[0]].push_back(report.bytes);
    };
  }
  void set(u8 report, const Bytes& data, IoStatus wanted = IoStatus::ok) {
    EXPECT_EQ(host.set(kVandrel, report, data).status, wanted) << std::hex << int{report};
  }
  Bytes get(u8 report) { return host.get(kVandrel, report).data; }
  int level() {  // the firmware's activity level, as reported to the host
    constexpr u8 kLevels = 0xC0;
    return host.get(kComm, kLevels).data[0];
  }
  // Episodes end after half of their time if the display does not face up.
  void turn_display_down() {
    machine.always_on.acceleration = [](double) { return host::AlwaysOnProcessor::Acceleration{0, 0, 1}; };
  }
  std::map<u8, std::vector<Bytes>> reports;  // the reports by their number

  host::SensingMachine machine{"sensefw_wx72"};
  host::SensingHost& host = machine.host;
};
constexpr u8 kMode = 0x00, kRow = 0x01, kBegins = 0x92, kEnds = 0x93;
VandrelMeasurementRow row_of(const Bytes& report) { return host::value_at<VandrelMeasurementRow>(report, 3); }
}  // namespace

TEST_F(Vandrel, SendsLightMeasurementsContinuously) {
  set(kMode, {1});
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_EQ(get(kMode), Bytes{1});
  const auto& rows = reports[kRow];
  ASSERT_GT(rows.size(), 10u);
  const VandrelMeasurementRow row = row_of(rows[10]);
  EXPECT_EQ(+row.flags, VandrelMeasurementRow::kInContinuousMode);
  for (const s32 light : row.infrared) EXPECT_LT(light, 0) << "daylight less our own";
  EXPECT_EQ(reports[0x02].size(), 1u);
}

// Slow measurements need the LEDs' full current, single heart beats far less.
TEST_F(Vandrel, LeavesNoHighLedCurrentToTheHeartRate) {
  constexpr u8 kBeatMode = 6;
  constexpr u32 kRegistersPerSlot = 12;
  const auto current = [&] { return machine.optical_front_end->get(1, kRegistersPerSlot + 1) & 0xFF; };
  set(kMode, {1});
  machine.session.run_for(2 * soc::kSecond);
  ASSERT_EQ(current(), 255u);
  EXPECT_EQ(host.set(kTelurix, kMode, {kBeatMode}).status, IoStatus::ok);
  set(kMode, {0});
  machine.session.run_for(500 * soc::kMillisecond);
  EXPECT_LT(current(), 60u);
}

// A heart-rate mode with a lower rate must not delay the slow measurements, whichever of the two starts first.
TEST_F(Vandrel, IsNotDelayedByHeartRateModesWithALowFrameRate) {
  constexpr u8 kSlowGainControl = 8;
  for (const bool heart_is_first : {true, false}) {
    SCOPED_TRACE(heart_is_first);
    const auto follow_heart = [&] {
      EXPECT_EQ(host.set(kTelurix, kMode, {kSlowGainControl}).status, IoStatus::ok);
      machine.session.run_for(soc::kSecond);
    };
    if (heart_is_first) follow_heart();
    set(kMode, {1});
    machine.session.run_for(soc::kSecond);
    if (!heart_is_first) follow_heart();
    reports.clear();
    machine.session.run_for(soc::kSecond);
    EXPECT_GT(reports[kRow].size(), 10u);
    set(kMode, {0});
    machine.session.run_for(soc::kSecond);
    EXPECT_EQ(host.get(kTelurix, kMode).data, Bytes{kSlowGainControl});
    EXPECT_EQ(level(), 2);
    EXPECT_EQ(host.set(kTelurix, kMode, {0}).status, IoStatus::ok);
    machine.session.run_for(soc::kSecond);
    EXPECT_LT(level(), 2);
  }
}

// During the slow measurements, the front end does not make the measurements for the continuous heart rate. The
// firmware still sends regular results, but none of them is valid.
TEST_F(Vandrel, HeartRateResultsContinueDuringSlowMeasurements) {
  constexpr u8 kContinuous = 1, kHeartRateResult = 0x80;
  set(kMode, {1});
  EXPECT_EQ(host.set(kTelurix, kMode, {kContinuous}).status, IoStatus::ok);
  machine.session.run_for(12 * soc::kSecond);
  EXPECT_EQ(std::ranges::count_if(host.reports,
                                  [](const host::SensingReport& report) {
                                    return report.interface == kTelurix &&
                                           report.bytes[0] == kHeartRateResult;
                                  }),
            2);
}

// The continuous mode runs until the host ends it, even if there is too much daylight for a moment. All samples of this
// mode are measured with the LEDs on.
TEST_F(Vandrel, ContinuesUntilTheHostStopsIt) {
  constexpr u8 kReportsMotion = 0x96, kMotion = 0x96;
  set(kReportsMotion, {1});
  set(kMode, {1});
  machine.session.run_for(8 * soc::kSecond);
  machine.skin.daylight = 1000;
  machine.session.run_for(100 * soc::kMillisecond);
  machine.skin.daylight = soc::Skin().daylight;
  machine.session.run_for(12 * soc::kSecond);
  reports[kRow].clear();
  machine.session.run_for(soc::kSecond);
  ASSERT_GT(reports[kRow].size(), 50u);
  const VandrelMeasurementRow row = row_of(reports[kRow].back());
  constexpr s32 kRange = 6'574'794;
  for (const s32 light : row.pulse) {
    EXPECT_LT(light / 256, -kRange / 5);
    EXPECT_GT(light / 256, -kRange);
  }
  EXPECT_EQ(row.motion[2], -65536) << "gravity";
  ASSERT_GE(reports[kMotion].size(), 2u);
  EXPECT_NEAR(host::value_at<s32>(reports[kMotion].back(), 16), -65536, 10);
}

TEST_F(Vandrel, MeasuresAnEpisodeOnceTheWristHasRested) {
  set(kMode, {2});
  machine.session.run_for(30 * soc::kSecond);
  EXPECT_TRUE(reports[kBegins].empty());
  machine.session.run_for(10 * soc::kSecond);
  EXPECT_EQ(reports[kBegins].size(), 1u);
  EXPECT_GT(reports[kRow].size(), 100u);
}

TEST_F(Vandrel, MeasuresAnEpisodeAtTheHostsRequest) {
  constexpr u8 kAutoStart = 0x90;
  turn_display_down();
  set(kAutoStart, {1, 1});
  set(kMode, {2});
  machine.session.run_until([&] { return !reports[kBegins].empty(); }, 5 * soc::kSecond);
  machine.session.run_for(soc::kSecond);
  EXPECT_TRUE(reports[kEnds].empty());
  EXPECT_EQ(level(), 2);
  machine.session.run_until([&] { return !reports[kEnds].empty(); }, 40 * soc::kSecond);
  EXPECT_EQ(reports[kBegins].size(), 1u);
  EXPECT_EQ(reports[kEnds].size(), 1u);
  EXPECT_EQ(get(kAutoStart)[0], 0);
  machine.session.run_for(soc::kSecond);
  EXPECT_LT(level(), 2);
}

// While the host sleeps, frames fill the buffer. The episode's reports must reach the host nevertheless.
TEST_F(Vandrel, ReportsTheEpisodeToAHostThatSlept) {
  constexpr u8 kAutoStart = 0x90, kFrames = 0x05, kRawFrames = 0x6B, kGains = 0x02;
  turn_display_down();
  EXPECT_EQ(host.set(kOptical, kFrames, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kRawFrames, {1}).status, IoStatus::ok);
  const auto sleep_for = [&](u64 seconds, u8 delay) {
    set(kAutoStart, {1, delay});
    host.sleep_for(seconds * soc::kSecond);
    machine.session.run_for((seconds + 1) * soc::kSecond);
  };
  set(kMode, {2});
  sleep_for(28, 25);
  EXPECT_EQ(reports[kBegins].size(), 1u);
  EXPECT_EQ(reports[kGains].size(), 1u);
  machine.session.run_until([&] { return !reports[kEnds].empty(); }, 40 * soc::kSecond);
  sleep_for(40, 10);
  EXPECT_EQ(reports[kEnds].size(), 2u);
}

// Unusable samples are replaced by the last good ones.
TEST_F(Vandrel, ContinuesAfterAShortFlashOfSunlight) {
  constexpr u8 kAutoStart = 0x90;
  const double daylight = machine.skin.daylight;
  set(kAutoStart, {1, 1});
  set(kMode, {2});
  machine.session.run_until([&] { return !reports[kBegins].empty(); }, 5 * soc::kSecond);
  machine.session.run_for(3 * soc::kSecond);
  const auto flags = [&] {
    u32 all = 0;
    for (const Bytes& report : reports[kRow]) all |= row_of(report).flags;
    return all;
  };
  reports[kRow].clear();
  machine.skin.daylight = 1000;
  machine.session.run_for(4 * soc::kMillisecond);
  machine.skin.daylight = daylight;
  machine.session.run_for(soc::kSecond);
  EXPECT_FALSE(flags() & VandrelMeasurementRow::kLastRow);
  EXPECT_GT(reports[kRow].size(), 50u);
  EXPECT_TRUE(reports[kEnds].empty());
}

// The scheduler of episodes checks whether the wrist is still. Each check needs 160 motion samples, which take 2.5 s.
TEST_F(Vandrel, FastHeartRateModesDoNotDelayChecksForAStillWrist) {
  constexpr u8 kReportsMotion = 0x96, kMotion = 0x96, kBandPass = 7;
  set(kReportsMotion, {1});
  set(kMode, {2});
  for (const u8 heart : {u8{0}, kBandPass}) {
    EXPECT_EQ(host.set(kTelurix, kMode, {heart}).status, IoStatus::ok);
    machine.session.run_for(soc::kSecond);
    reports.clear();
    machine.session.run_for(10 * soc::kSecond);
    EXPECT_NEAR(static_cast<double>(reports[kMotion].size()), 4, 1) << int{heart};
  }
}

// When another device's mode ends, the frames that wait for their motion samples are processed without them. The wrist
// must not seem to move because of that.
TEST_F(Vandrel, EndOfAnotherSensorsMeasurementIsNotReportedAsMovement) {
  constexpr u8 kReportsMotion = 0x96, kMotion = 0x96;
  set(kReportsMotion, {1});
  set(kMode, {2});
  for (const u8 mode : {1, 0}) {
    EXPECT_EQ(host.set(kFerrane, kMode, {mode}).status, IoStatus::ok);
    machine.session.run_for(3 * soc::kSecond);
  }
  ASSERT_GE(reports[kMotion].size(), 2u);
  for (const Bytes& report : reports[kMotion]) EXPECT_EQ(host::value_at<u32>(report, 4), 0u) << "variance";
}

// Before a slow measurement, the scheduler checks whether the wrist is still. It uses motion samples for this, and the
// light that the detection of skin contact already measures.
TEST_F(Vandrel, ChecksForWristMovementDuringSkinContactDetection) {
  constexpr u8 kReportsMotion = 0x96, kMotion = 0x96;
  set(kReportsMotion, {1});
  EXPECT_EQ(host.set(kFerrane, kMode, {1}).status, IoStatus::ok);
  machine.session.run_for(8 * soc::kSecond);  // until gain control has settled
  set(kMode, {2});
  machine.session.run_until([&] { return reports[kMotion].size() == 2; }, 60 * soc::kSecond);
  ASSERT_EQ(reports[kMotion].size(), 2u);
  EXPECT_NEAR(host::value_at<s32>(reports[kMotion].back(), 16), -65536, 10) << "gravity";
}

// In direct mode, the host controls the front end itself and cannot select a measurement. The answer is "not permitted"
// even for a measurement that does not exist.
TEST_F(Vandrel, RefusesMeasurementsWhileTheHostControlsTheOpticalChip) {
  constexpr u8 kDirect = 0x30;
  EXPECT_EQ(host.set(kOptical, kDirect, {1}).status, IoStatus::ok);
  set(kMode, {3}, IoStatus::not_permitted);
  EXPECT_EQ(host.set(kFerrane, kMode, {2}).status, IoStatus::not_permitted);
  constexpr u8 kHostsOwnWithoutSetup = 12, kUnknown = 14;
  for (const u8 mode : {kHostsOwnWithoutSetup, kUnknown})
    EXPECT_EQ(host.set(kTelurix, kMode, {mode}).status, IoStatus::not_permitted) << int{mode};
}

TEST_F(Vandrel, StoresTheHistoryOfEpisodes) {
  const Bytes first{0, 1, 0, 0, 0, 0, 0, 0, 0}, second{1, 2, 0, 0, 0, 0, 0, 0, 0};
  set(0x93, first);
  set(0x93, second);
  EXPECT_EQ(get(0x92), (Bytes{1, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0}));
  set(0x94, {65, 0, 0, 0, 0xCD, 0x0C, 0, 0});
  EXPECT_EQ(get(0x94), (Bytes{65, 0, 0, 0, 0xCD, 0x0C, 0, 0}));
  set(kMode, {3}, IoStatus::bad_argument);
  set(0x24, {1, 2}, IoStatus::error);
  EXPECT_EQ(get(0x24), (Bytes{1, 0}));
}
