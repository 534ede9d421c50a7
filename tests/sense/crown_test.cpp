// needs: images/sensefw_wx74
// Turns the crown, and checks the reports about it to the host and to the always-on processor.
#include "host/sense/crown.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "host/sense/machine.h"
#include "sense/merva/protocol.h"
#include "soc/core/simulation_counters.h"

namespace {
using Bytes = host::SensingHost::Bytes;

enum Request : u8 {
  kRate = 2,
  kTimerPacesSummaries = 3,
  kAngles = 5,
  kImages = 6,
  kPowerSaving = 7,
  kDelayedOrientation = 8,
  kDetents = 9,
  kDetentThreshold = 10,
  kDetentReports = 11,
  kDetentPause = 13,
  kProfile = 16,
  kExposure = 17,
  kExposureLimit = 18,
  kRegisters = 48,
  kDeadBand = 64,
  kOrientationThreshold = 69,
  kCountsBothWays = 72,
  kUseStatistics = 161,
  kPowerStatistics = 0xD7,
};
constexpr double kDegreesPerStep = 360.0 / 200;

struct CrownTest : testing::Test {
  CrownTest() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kMerva); });
    host.on_report = [this](const host::SensingReport& report) {
      if (const auto turn = host::parse_crown_rotation(report)) {
        steps += turn->steps;
        seconds += turn->seconds;
      }
      if (const auto orientation = host::parse_crown_orientation(report))
        orientations.push_back(*orientation);
    };
  }
  void use(host::CrownMode use) { ASSERT_EQ(host::set_crown_mode(host, use), IoStatus::ok); }
  void set(Request request, Bytes data) {
    ASSERT_EQ(host.set(kMerva, request, std::move(data)).status, IoStatus::ok) << int{request};
  }

  // Turns the crown from its current angle; `speed` is in degrees per second, `duration` in seconds.
  void turn(double speed, double duration) {
    const double start = static_cast<double>(machine.chip.now()) / soc::kSecond;
    sensor.angle = [=, from = angle](double now) { return from + speed * std::min(now - start, duration); };
    machine.session.run_for(static_cast<soc::Time>(duration * soc::kSecond));
    angle += speed * duration;
  }
  void rest(double duration) { turn(0, duration); }
  void turn_steps(int count, double duration) { turn(count * kDegreesPerStep / duration, duration); }
  u32 frames_in(double duration) {
    const u64 before = sensor.frames;
    rest(duration);
    return static_cast<u32>(sensor.frames - before);
  }

  host::SensingMachine machine{"sensefw_wx74"};
  host::SensingHost& host = machine.host;
  soc::Merva& sensor = machine.crown->sensor;
  double angle = 0;
  int steps = 0;       // sum of the steps in the crown's reports
  double seconds = 0;  // sum of the durations in the crown's reports
  std::vector<host::CrownOrientation> orientations;
};

TEST_F(CrownTest, CountsStepsInBothDirectionsAtAnySpeed) {
  use(host::CrownMode::rotation);
  set(kDeadBand, {0});
  rest(0.2);
  for (const bool by_timer : {false, true}) {
    for (const double turns_a_second : {0.25, 1.0, 4.0}) {
      SCOPED_TRACE(turns_a_second);
      steps = 0;
      seconds = 0;
      turn(360 * turns_a_second, 1 / turns_a_second);
      rest(0.1);
      EXPECT_NEAR(steps, 200, 1);
      turn(-360 * turns_a_second, 1 / turns_a_second);
      rest(0.1);
      EXPECT_NEAR(steps, 0, 1);
      EXPECT_NEAR(seconds, 2 / turns_a_second + 0.2, 0.2)
          << "each report contains the time since the last one";
    }
    use(host::CrownMode::none);
    set(kTimerPacesSummaries, {!by_timer});
    use(host::CrownMode::rotation);
  }
}

TEST_F(CrownTest, IgnoresSmallAndAccidentalTurns) {
  use(host::CrownMode::rotation);
  rest(0.1);
  turn_steps(50, 0.5);
  rest(0.1);
  EXPECT_EQ(steps, 46) << "the first ones may be an accident";
  turn_steps(-50, 0.5);
  rest(0.1);
  EXPECT_EQ(steps, 46 - 41) << "as may be a change of direction";
  machine.crown->hold(true);
  turn_steps(50, 0.5);
  machine.crown->hold(false);
  rest(0.1);
  EXPECT_EQ(steps, 5) << "a pressed crown turns nothing";
}

TEST_F(CrownTest, SamplesFasterWhileItTurns) {
  use(host::CrownMode::rotation);
  rest(0.5);
  EXPECT_NEAR(frames_in(0.5), 512, 2);
  turn(360 * 10, 0.5);
  EXPECT_EQ(sensor.get(7), 7) << "4096 frames a second";
  rest(0.5);
  EXPECT_NEAR(frames_in(0.5), 512, 2);
  set(kRate, {1});
  EXPECT_NEAR(frames_in(0.5), 256, 2);
  use(host::CrownMode::none);
  EXPECT_EQ(frames_in(0.5), 0u);
}

TEST_F(CrownTest, ReportsDetentsToTheAlwaysOnProcessor) {
  use(host::CrownMode::rotation);
  set(kDeadBand, {0});
  set(kDetents, {1});
  set(kDetentReports, {1});
  rest(0.1);
  turn_steps(92, 1);
  const auto& detents = machine.always_on.detents;
  ASSERT_EQ(detents.size(), 10u);
  for (const auto& [detent, duration] : detents) {
    EXPECT_EQ(detent, 9);
    EXPECT_NEAR(duration, 8 / 92., 0.002) << "from the first step to the last";
  }
  rest(1.1);
  turn_steps(-10, 0.1);
  EXPECT_EQ(detents.back().steps, -9);
  rest(1.1);
  turn_steps(7, 0.1);
  rest(1.1);
  turn_steps(7, 0.1);
  EXPECT_EQ(detents.size(), 11u) << "too few steps are forgotten after a second";
  rest(1.1);
  set(kDetentPause, {0x50, 0xC3});  // 50 ms
  turn_steps(90, 0.25);
  rest(0.1);
  EXPECT_EQ(detents.size(), 16u) << "two at a time";
}

// The direction in which the wearer turns the crown shows how the watch is worn (its orientation).
TEST_F(CrownTest, ReportsTheWatchsOrientationWhenTheCrownIsTurned) {
  for (const bool saves_power : {false, true}) {
    SCOPED_TRACE(saves_power);
    use(host::CrownMode::none);
    set(kPowerSaving, {0xAA, 0xAA, 0xAA, 0xAA, saves_power});
    use(host::CrownMode::orientation);
    rest(0.5);
    EXPECT_NEAR(frames_in(1), saves_power ? 16 : 32, 4);
    orientations.clear();
    turn(180, 1);
    ASSERT_FALSE(orientations.empty());
    EXPECT_GE(orientations[0].steps, 25);
    EXPECT_NEAR(orientations[0].duration, 0.25, 0.1);
    rest(1);
    EXPECT_LT(frames_in(1), 40u) << "it waits again";
  }
}

TEST_F(CrownTest, ReportsTheOrientationAfterARequestedDelay) {
  const Bytes kDelay{100, 0, 0, 0};  // in milliseconds
  use(host::CrownMode::rotation);
  set(kDelayedOrientation, kDelay);
  rest(0.05);
  EXPECT_EQ(orientations.size(), 0u);
  rest(0.1);
  EXPECT_EQ(orientations.size(), 1u);
  set(kDelayedOrientation, kDelay);
  use(host::CrownMode::none);
  rest(0.2);
  use(host::CrownMode::rotation);
  rest(0.2);
  EXPECT_EQ(orientations.size(), 1u) << "switching the crown off cancels the report";

  use(host::CrownMode::none);
  set(kPowerSaving, {0xAA, 0xAA, 0xAA, 0xAA, 1});  // the sensor measures only every 0.25 seconds
  use(host::CrownMode::orientation);
  set(kDelayedOrientation, kDelay);
  rest(0.15);
  use(host::CrownMode::none);
  use(host::CrownMode::rotation);
  rest(0.2);
  EXPECT_EQ(orientations.size(), 1u) << "also if the report is due, but waits for the next frame";
}

TEST_F(CrownTest, CalibrationKeepsUnrelatedSettings) {
  set(kCountsBothWays, {1});
  set(kOrientationThreshold, {7, 0});
  ASSERT_EQ(host.trigger(kMerva), IoStatus::ok);
  EXPECT_EQ(host.get(kMerva, kCountsBothWays).data, Bytes{1});
  EXPECT_EQ(host.get(kMerva, kOrientationThreshold).data, (Bytes{25, 0}));
}

TEST_F(CrownTest, OpticalSensorUsesTheExposureThatTheHostSets) {
  struct Case {
    u16 limit, exposure, code;
  };
  const auto bytes = [](u16 value) { return Bytes{static_cast<u8>(value), static_cast<u8>(value >> 8)}; };
  use(host::CrownMode::rotation);
  set(kProfile, {2});
  for (const auto& [limit, exposure, code] : {Case{4095, 4095, 2046},
                                              {4095, 5000, 2046},
                                              {4095, 2048, 1023},
                                              {2000, 1000, 0xAED},
                                              {1000, 2000, 0x15DA}}) {
    set(kExposureLimit, bytes(limit));
    set(kExposure, bytes(exposure));
    rest(0.01);
    EXPECT_EQ(sensor.get(6), code) << limit << ' ' << exposure;
  }
}

TEST_F(CrownTest, ProcessorSleepsWhileWaitingForATurn) {
  const auto sleeps = [&] { return host::value_at<u32>(host.get(kMerva, kPowerStatistics).data, 5); };
  set(kPowerSaving, {0xAA, 0xAA, 0xAA, 0xAA, 1});
  set(kRate, {5});  // the fastest rate, which keeps the processor awake while turns are followed
  use(host::CrownMode::rotation);
  rest(0.1);
  use(host::CrownMode::orientation);
  const u32 before = sleeps();
  rest(0.5);
  EXPECT_GT(sleeps(), before);
}

// The firmware counts the frames of each frame rate. To save power, the sensor can also measure four frames in quick
// succession and then pause. Such frames have no rate and are not counted.
TEST_F(CrownTest, CountsTheSensorsFramesForEachFrameRate) {
  const auto frames_at = [&](u32 place) {
    return host::value_at<u32>(host.get(kMerva, kUseStatistics).data, 8 * place);
  };
  constexpr u32 kTurnsAtSecondRate = 0, kWaitsAtTurningRate = 8;
  set(kRate, {1});
  use(host::CrownMode::rotation);
  rest(0.5);
  sensor.faults = 1 << 3;
  rest(0.5);
  EXPECT_NEAR(frames_at(kTurnsAtSecondRate), 512, 4);
  set(kPowerSaving, {0xAA, 0xAA, 0xAA, 0xAA, 1});
  use(host::CrownMode::orientation);
  rest(1);
  EXPECT_EQ(frames_at(kWaitsAtTurningRate), 0u);
}

TEST_F(CrownTest, EachSingleFrameAndEachFullBatchCausesAnInterrupt) {
  constexpr u64 kFrameChannelControl = 0x180, kThresholdInterrupt = 1 << 6, kDoneInterrupt = 1 << 8;
  const auto interrupts = [&] {
    return machine.crown->sequencer.get(kFrameChannelControl) & (kThresholdInterrupt | kDoneInterrupt);
  };
  set(kPowerSaving, {0xAA, 0xAA, 0xAA, 0xAA, 1});
  use(host::CrownMode::rotation);
  EXPECT_EQ(interrupts(), kThresholdInterrupt);
  use(host::CrownMode::orientation);
  EXPECT_EQ(interrupts(), kDoneInterrupt);
}

TEST_F(CrownTest, SendsSensorPicturesEvenDuringRegisterAccesses) {
  constexpr u16 kExposureNow = 1234, kMask = 0x1F;
  use(host::CrownMode::rotation);
  set(kProfile, {2});
  set(kExposure, {kExposureNow & 0xFF, kExposureNow >> 8});
  use(host::CrownMode::registers);
  set(kImages, {1});
  set(kRegisters, {7, 1, kMask, 0});
  std::vector<MervaSensorImageReport> images;
  host.on_report = [&](const host::SensingReport& report) {
    if (report.interface == kMerva && report.bytes.size() == sizeof(MervaSensorImageReport))
      images.push_back(host::value_at<MervaSensorImageReport>(report.bytes, 0));
  };
  rest(0.5);
  host.get(kMerva, kImages);  // the answer also delivers reports that are still pending
  rest(0.01);
  ASSERT_FALSE(images.empty());
  for (const auto& record : images[0].records) {
    EXPECT_EQ(record.exposure, kExposureNow);
    EXPECT_EQ(record.rate, kMask) << "as the sensor says it";
  }
}

TEST_F(CrownTest, ReportNumbersBeginAtZeroAfterEachStart) {
  set(kAngles, {1});
  set(kImages, {1});
  std::map<u8, std::vector<u16>> numbers;  // for each type of report
  host.on_report = [&](const host::SensingReport& report) {
    if (report.interface != kMerva || report.bytes.size() < sizeof(merva_report_header)) return;
    const auto header = host::value_at<merva_report_header>(report.bytes, 0);
    numbers[header.report].push_back(header.sequence);
  };
  for (const char* const start : {"first start", "second start"}) {
    numbers.clear();
    use(host::CrownMode::rotation);
    turn(360, 0.3);
    use(host::CrownMode::none);
    for (const u8 type : {kMervaTurn, kMervaAngles, kMervaImages}) {
      ASSERT_GT(numbers[type].size(), 1u) << start << ", report type " << +type;
      EXPECT_EQ(numbers[type][0], 0) << start << ", report type " << +type;
    }
  }
}

TEST_F(CrownTest, EnablingAngleReportsDiscardsOlderAngles) {
  std::vector<MervaAngleReport> reports;
  host.on_report = [&](const host::SensingReport& report) {
    if (report.interface == kMerva && report.bytes.size() == sizeof(MervaAngleReport))
      reports.push_back(host::value_at<MervaAngleReport>(report.bytes, 0));
  };
  use(host::CrownMode::rotation);
  for (const u8 on : {1, 0, 1, 0}) {  // the last report is incomplete when the host disables them
    set(kAngles, {on});
    rest(0.1);
  }
  ASSERT_GE(reports.size(), 2u);
  for (const auto& [header, records] : reports)
    EXPECT_EQ(records[31].frame - records[0].frame, 31) << "the angles are not from successive frames";
}

TEST_F(CrownTest, AdjustsTheExposureToTheCrownsReflectance) {
  use(host::CrownMode::rotation);
  for (const double reflectance : {0.5, 3.0, 0.3}) {
    sensor.reflectance = reflectance;
    rest(0.1);
    const double contrast = reflectance * 0.7 * sensor.get(6) * 4095 / 2046;
    EXPECT_NEAR(contrast, 768, 201) << reflectance;
  }
}

// The sensor's register has the same value for the exposures 0 and 1.
TEST_F(CrownTest, AdjustsTheExposureAgainAfterTheHostHasLimitedItToZero) {
  use(host::CrownMode::rotation);
  set(kExposureLimit, {0, 0});
  rest(0.1);
  EXPECT_EQ(sensor.get(6) & 0x7FF, 0);
  use(host::CrownMode::none);
  set(kExposureLimit, {0xFF, 0x0F});
  use(host::CrownMode::rotation);
  rest(0.2);
  turn_steps(100, 0.5);
  rest(0.1);
  EXPECT_NEAR(steps, 100, 5);
}

TEST_F(CrownTest, ResumesAfterSensorFailures) {
  use(host::CrownMode::rotation);
  set(kDeadBand, {0});
  const auto measures = [&](const char* what) {
    SCOPED_TRACE(what);
    rest(0.2);
    steps = 0;
    turn_steps(100, 0.5);
    rest(0.1);
    EXPECT_NEAR(steps, 100, 1);
  };
  sensor.faults = 1 << 3;
  measures("an error");
  machine.crown->set_power(false);
  rest(0.1);
  machine.crown->set_power(true);
  rest(1.2);
  measures("a loss of power");
  sensor.is_silent = true;
  rest(1.2);
  sensor.is_silent = false;
  measures("silence");
}

// The sensor loses its settings, such as the exposure, when it loses power.
TEST_F(CrownTest, ReportsOrientationAfterAShortLossOfPower) {
  for (const bool saves_power : {false, true}) {
    SCOPED_TRACE(saves_power);
    use(host::CrownMode::none);
    set(kPowerSaving, {0xAA, 0xAA, 0xAA, 0xAA, saves_power});
    use(host::CrownMode::orientation);
    rest(0.6);
    machine.crown->set_power(false);
    rest(0.1);
    machine.crown->set_power(true);
    rest(1);
    orientations.clear();
    turn(180, 1);
    EXPECT_FALSE(orientations.empty());
    rest(1);
  }
}

TEST_F(CrownTest, RestoresSettingsLostWhileTheSensorWasOff) {
  constexpr u32 kPixelOrder = 9;
  use(host::CrownMode::none);
  const u16 order = sensor.get(kPixelOrder);
  EXPECT_NE(order, 0);
  machine.crown->set_power(false);
  rest(0.1);
  machine.crown->set_power(true);
  use(host::CrownMode::rotation);
  rest(0.1);
  EXPECT_EQ(sensor.get(kPixelOrder), order);
}

// If only the image restarts, the interrupts of the display and of the watchdogs' timer are still enabled.
TEST_F(CrownTest, CoreDoesNotWakeUpAtRestAfterTheImageRestarts) {
  use(host::CrownMode::rotation);
  rest(0.1);
  host.reset_connection();
  machine.session.boot();
  ASSERT_TRUE(machine.session.run_until([&] { return host.devices.contains(kMerva); }));
  rest(4);  // until the touch controller sleeps
  const soc::SimulationCounters before = soc::simulation_counters();
  rest(1);
  EXPECT_LT((soc::simulation_counters() - before).wake_ups, 5u);
}

TEST(SensingWithoutCrown, StillStartsTheTouchDevice) {
  host::SensingMachine machine("sensefw_wx74");
  machine.crown->sensor.identity = 0xAA;
  machine.session.boot();
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_FALSE(machine.host.devices.contains(kMerva));
  EXPECT_TRUE(machine.host.devices.contains(kTouch));
}
}  // namespace
