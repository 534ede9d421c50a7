// needs: images/hubfw
// Measurements of the ambient light.
#include <gtest/gtest.h>

#include <functional>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/motion/gesture/gesture.h"
#include "hub/motion/gesture/protocol.h"
#include "hub/sensors/samples.h"

namespace {
constexpr u32 kCalibration = 11, kCrosstalkMode = 232, kGain = 235, kOverride = 239;
constexpr u16 kDefaultInterval = 43;

struct Booted : host::HubMachine {
  Booted() { session.boot(); }
};

LightCalibration calibration_with_gain(const soc::Ct836& chip, u8 gain) {
  LightCalibration calibration = chip.calibration();
  const u8 before = std::exchange(calibration.reference_gain, gain);
  for (float& coefficient : calibration.coefficients)
    coefficient *= soc::Ct836::kGainFactors[before] / soc::Ct836::kGainFactors[gain];
  return calibration;
}

struct Light : testing::Test {
  Light() {
    EXPECT_EQ(light.set(kCalibration, chip.calibration()), IoStatus::ok);
    EXPECT_EQ(light.set(kReportInterval, kDefaultInterval), IoStatus::ok);
  }

  std::vector<u16> measure(soc::Time duration) {
    light.reports.clear();
    session.run_for(duration);
    std::vector<u16> lux;
    for (const host::HubReport& report : light.reports)
      lux.push_back(Reader(report.data).read<HMX_light_sample>().lux);
    return lux;
  }
  void wait_for_sample() {
    bool is_measured = false;
    chip.on_sample = [&](soc::Time) { is_measured = true; };
    while (!is_measured) session.run_for(20 * soc::kMicrosecond);
    chip.on_sample = nullptr;
  }
  double settle() {
    measure(100 * soc::kMillisecond);
    const auto lux = measure(100 * soc::kMillisecond);
    return lux.empty() ? -1 : lux.back();
  }

  Booted machine;
  host::Session& session = machine.session;
  soc::Ct836& chip = machine.board.environment.light;
  host::HubService& light = machine.driver.service("als");
};

TEST_F(Light, IsMeasuredInLuxFromDarknessToSunlight) {
  const double levels[][2] = {{0, 0},         {12, 12},         {400, 400},
                              {1'900, 1'900}, {30'000, 30'000}, {90'000, 65'535}};
  for (const auto& [lux, expected] : levels) {
    chip.lux = lux;
    chip.infrared = lux / 8;
    EXPECT_NEAR(settle(), expected, 0.5 + expected / 100);
  }
}

TEST_F(Light, IsMeasuredAtTheRequestedInterval) {
  for (const u16 interval : {43, 200, 0, 100}) {
    EXPECT_EQ(light.set(kReportInterval, interval), IoStatus::ok);
    measure(500 * soc::kMillisecond);
    EXPECT_NEAR(static_cast<double>(measure(2 * soc::kSecond).size()), interval ? 2000.0 / interval : 0, 1.5)
        << interval;
  }
}

// When a setting changes, the latest sample can still wait. It was measured with the previous setting.
TEST_F(Light, IsMeasuredCorrectlyWhenASettingChanges) {
  const auto set_interval = [&](u16 interval) { return light.set(kReportInterval, interval); };
  const auto set_gain = [&](u32 gain) { return light.set(kGain, gain); };
  const struct {
    const char* name;
    double lux;
    std::function<IoStatus()> change;
  } cases[] = {
      {"interval 200", 300, [&] { return set_interval(200); }},
      {"interval 20", 300, [&] { return set_interval(20); }},
      {"interval 100", 300, [&] { return set_interval(100); }},
      // The chip switches to its lowest gain itself. The selected gain then determines the duration of the measurement.
      {"gain 4", 30'000, [&] { return set_gain(4); }},
      {"gain 1", 30'000, [&] { return set_gain(1); }},
  };
  for (const auto& [name, lux, change] : cases) {
    chip.lux = lux;
    measure(500 * soc::kMillisecond);
    wait_for_sample();
    light.reports.clear();
    EXPECT_EQ(change(), IoStatus::ok);
    session.run_for(500 * soc::kMillisecond);
    EXPECT_FALSE(light.reports.empty());
    for (const host::HubReport& report : light.reports)
      EXPECT_NEAR(Reader(report.data).read<HMX_light_sample>().lux, lux, lux / 50) << name;
  }
}

TEST_F(Light, IsReportedAsTheMaximumIfALongMeasurementOverflows) {
  chip.lux = 30'000;
  EXPECT_EQ(light.set(kReportInterval, u16{700}), IoStatus::ok);
  EXPECT_EQ(measure(2 * soc::kSecond).back(), 65'535);
}

TEST_F(Light, ReportDescriptorDeclaresAnArrayOfSixBytes) {
  constexpr u32 kGetDescriptor = 1, kCount = 16, kInput = 18;
  const auto descriptor = light.command(kGetDescriptor).data;
  ASSERT_EQ(descriptor.size(), 20u);
  EXPECT_EQ(descriptor[kCount], std::byte{sizeof(HMX_light_sample)});
  EXPECT_EQ(descriptor[kInput], std::byte{});
}

TEST(LightSensor, CanStopMeasuringAfterACalibration) {
  Booted machine;
  soc::Ct836& chip = machine.board.environment.light;
  host::HubService& light = machine.driver.service("als");
  EXPECT_EQ(light.set(kReportInterval, u32{200'000}), IoStatus::ok);
  EXPECT_EQ(light.set(kCalibration, chip.calibration()), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_FALSE(light.reports.empty());
  EXPECT_EQ(light.set(kReportInterval, u32{0}), IoStatus::ok);
  u32 samples = 0;
  chip.on_sample = [&](soc::Time) { ++samples; };
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(samples, 0u);
}

// When the second calibration arrives, the latest sample can still wait. It was measured with the previous gain.
TEST(LightSensor, UsesTheGainOfACalibrationThatArrivesWhileItMeasures) {
  Booted machine;
  soc::Ct836& chip = machine.board.environment.light;
  host::HubService& light = machine.driver.service("als");
  u32 samples = 0;
  chip.on_sample = [&](soc::Time) { ++samples; };
  EXPECT_EQ(light.set(kReportInterval, u32{200'000}), IoStatus::ok);
  for (const u8 gain : {chip.calibration().reference_gain, u8{0}}) {
    const u32 before = samples;
    while (samples == before) machine.session.run_for(20 * soc::kMicrosecond);
    EXPECT_EQ(light.set(kCalibration, calibration_with_gain(chip, gain)), IoStatus::ok);
    machine.session.run_for(soc::kSecond);
  }
  ASSERT_FALSE(light.reports.empty());
  for (const host::HubReport& report : light.reports)
    EXPECT_NEAR(Reader(report.data).read<HMX_light_sample>().lux, chip.lux, 3);
}

TEST_F(Light, IsMeasuredAgainAfterTheSensorDidNotAnswer) {
  chip.answers = false;
  measure(50 * soc::kMillisecond);
  EXPECT_TRUE(measure(soc::kSecond).empty());
  chip.answers = true;
  EXPECT_EQ(settle(), 300);
}

// The sensor then keeps measuring with its previous setting until the driver repeats the new one.
TEST_F(Light, IsMeasuredCorrectlyAfterTheSensorDidNotAnswerANewSetting) {
  constexpr u32 kHighestGain = 4;
  const std::function<void()> requests[] = {
      [&] { EXPECT_NE(light.set(kReportInterval, u16{100}), IoStatus::ok); },
      [&] { EXPECT_NE(light.set(kGain, kHighestGain), IoStatus::ok); },
      [&] { EXPECT_EQ(light.set(kCalibration, calibration_with_gain(chip, 0)), IoStatus::ok); },
  };
  for (const auto& request : requests) {
    chip.answers = false;
    request();
    chip.answers = true;
    measure(soc::kSecond);
    EXPECT_NEAR(settle(), 300, 3);
  }
}

TEST_F(Light, IsMeasuredAlthoughTheSensorDidNotAnswerTheFirstRequest) {
  EXPECT_EQ(light.set(kReportInterval, u16{0}), IoStatus::ok);
  chip.answers = false;
  EXPECT_NE(light.set(kReportInterval, u16{200}), IoStatus::ok);
  chip.answers = true;
  measure(soc::kSecond);
  EXPECT_NEAR(static_cast<double>(measure(2 * soc::kSecond).size()), 10, 1);
}

TEST_F(Light, HostCanRetryARequestThatTheSensorDidNotAnswer) {
  u32 samples = 0;
  chip.on_sample = [&](soc::Time) { ++samples; };
  chip.answers = false;
  EXPECT_NE(light.set(kReportInterval, u16{0}), IoStatus::ok);
  chip.answers = true;
  EXPECT_EQ(light.set(kReportInterval, u16{0}), IoStatus::ok);
  samples = 0;
  session.run_for(soc::kSecond);
  EXPECT_EQ(samples, 0u);

  chip.answers = false;
  EXPECT_NE(light.set(kReportInterval, kDefaultInterval), IoStatus::ok);
  chip.answers = true;
  EXPECT_EQ(light.set(kReportInterval, kDefaultInterval), IoStatus::ok);
  EXPECT_EQ(settle(), 300);

  chip.answers = false;
  EXPECT_NE(light.set(kReportInterval, u16{100}), IoStatus::ok);
  chip.answers = true;
  session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(light.set(kReportInterval, u16{100}), IoStatus::ok);
  EXPECT_FALSE(measure(200 * soc::kMillisecond).empty()) << "a sample from before the retry was not read";
}

// The chip keeps measuring with the previous setting. The host repeats its request just before the next sample, while it
// is measured, or after it.
TEST_F(Light, IsMeasuredCorrectlyWhenTheHostRepeatsAnUnansweredSetting) {
  constexpr soc::Time kStep = 100 * soc::kMicrosecond;
  for (soc::Time pause = 39 * soc::kMillisecond; pause < 43 * soc::kMillisecond; pause += kStep) {
    EXPECT_EQ(light.set(kReportInterval, kDefaultInterval), IoStatus::ok);
    measure(100 * soc::kMillisecond);
    wait_for_sample();
    session.run_for(pause);
    light.reports.clear();
    chip.answers = false;
    EXPECT_NE(light.set(kReportInterval, u16{100}), IoStatus::ok);
    chip.answers = true;
    EXPECT_EQ(light.set(kReportInterval, u16{100}), IoStatus::ok);
    session.run_for(250 * soc::kMillisecond);
    for (const host::HubReport& report : light.reports)
      EXPECT_NEAR(Reader(report.data).read<HMX_light_sample>().lux, 300, 3) << pause;
  }
}

TEST_F(Light, IsNotMeasuredAfterAStopThatTheSensorDidNotAnswer) {
  chip.answers = false;
  EXPECT_NE(light.set(kReportInterval, u16{100}), IoStatus::ok);
  EXPECT_NE(light.set(kReportInterval, u16{0}), IoStatus::ok);
  chip.answers = true;
  session.run_for(soc::kSecond);
  u32 samples = 0;
  chip.on_sample = [&](soc::Time) { ++samples; };
  session.run_for(soc::kSecond);
  EXPECT_EQ(samples, 0u);
}

TEST_F(Light, IsMeasuredForASecondAfterAWristRaise) {
  EXPECT_EQ(light.set(kReportInterval, u16{0}), IoStatus::ok);
  host::HubService& gestures = machine.driver.service("gesture");
  const auto send_command = [&](const auto& command) {
    EXPECT_EQ(gestures.command(kGestureCommandCode, bytes_of(command)).status, IoStatus::ok);
  };
  send_command(GestureControlCommand{.control = GestureControlCommand::kAllowHostWake, .option = 1});
  std::vector<soc::Time> samples;
  chip.on_sample = [&](soc::Time time) { samples.push_back(time); };
  for (const bool answers : {false, true}) {  // the second raise is measured although the first one was not
    chip.answers = answers;
    send_command(ScheduleGestureStateCommand{.state = static_cast<u8>(GestureState::held), .after = 0});
    session.run_for(3 * soc::kSecond);
  }
  ASSERT_FALSE(samples.empty());
  EXPECT_NEAR(static_cast<double>(samples.back() - samples.front()) / soc::kSecond, 1, 0.1);
}

// The light sensor is behind the display. The chip measures for at most 0.7 s, even if the host requests a longer
// interval.
TEST_F(Light, DoesNotIncludeTheDisplaysOwnLight) {
  constexpr u32 kForwardRequest = 39, kCall = 2, kCrosstalkId = 0x162E, kDisplayLight = 5514;
  for (const u16 interval : {kDefaultInterval, u16{5'000}}) {
    EXPECT_EQ(light.set(kReportInterval, interval), IoStatus::ok);
    for (u32 frame = 0; frame < 40; ++frame) {
      struct [[gnu::packed]] {
        u32 service = kCrosstalkId, operation = kCall, command = kDisplayLight;
        s32 lux = 120 << 16;
        u64 time;
      } request{.time = machine.chip.ticks()};
      EXPECT_EQ(machine.driver.service("HMXApp").command(kForwardRequest, bytes_of(request)).status,
                IoStatus::ok);
      session.run_for(50 * soc::kMillisecond);
    }
    EXPECT_NEAR(Reader(light.reports.back().data).read<HMX_light_sample>().lux, 180, 10) << interval;
  }
}

TEST_F(Light, IsSmoothedOnRequest) {
  EXPECT_EQ(light.set(kCrosstalkMode, u32{1}), IoStatus::ok);
  measure(soc::kSecond);
  chip.lux = 200;
  EXPECT_EQ(settle(), 300);
  chip.lux = 500;
  EXPECT_NEAR(settle(), 500, 2);
}

TEST_F(Light, IsNotSmoothedWithReadingsFromBeforeAPause) {
  EXPECT_EQ(light.set(kCrosstalkMode, u32{1}), IoStatus::ok);
  chip.lux = 5'000;
  measure(2 * soc::kSecond);
  EXPECT_EQ(light.set(kReportInterval, u16{0}), IoStatus::ok);
  chip.lux = 10;
  EXPECT_EQ(light.set(kReportInterval, kDefaultInterval), IoStatus::ok);
  const auto lux = measure(100 * soc::kMillisecond);
  ASSERT_FALSE(lux.empty());
  EXPECT_NEAR(lux[0], 10, 2);
}

TEST_F(Light, HostCanOverrideTheMeasuredBrightness) {
  struct Record {
    u32 id;
    float lux, delay;
    u32 unused = 0;
  };
  EXPECT_EQ(light.set(kOverride, Record{1, 1234, 0}), IoStatus::ok);
  EXPECT_EQ(light.set(kOverride, Record{2, 65535, 1.5f}), IoStatus::ok);
  EXPECT_EQ(settle(), 1234);
  measure(soc::kSecond);
  EXPECT_EQ(settle(), 1234);
  measure(200 * soc::kMillisecond);
  EXPECT_EQ(settle(), 300);
}
}  // namespace
