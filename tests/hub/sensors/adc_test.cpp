// needs: images/hubfw
// The inputs of the analog-to-digital converter, which are measured in turn.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/application/protocol.h"
#include "hub/sensors/adc/protocol.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
struct Booted : host::HubMachine {
  Booted()
      : HubMachine("hubfw", {}, {.environment = {.compass = soc::Environment::Options::Compass::tld3170}}) {
    board.environment.converter.inputs[soc::Sn1902036::kBatteryInputIndex] = 100;
    board.environment.converter.inputs[soc::Sn1902036::kDisplayInputIndex] = -500;
    session.boot();
  }
};

struct AnalogConverter : testing::Test {
  void command(host::HubService& service, u32 code, u32 value = 0) {
    EXPECT_EQ(service.command(code, bytes_of(value)).status, IoStatus::ok);
  }
  // Returns the last value in millivolts, and the number of samples in a second.
  std::pair<double, u64> measure(host::HubService& service) {
    session.run_for(100 * soc::kMillisecond);
    service.reports.clear();
    session.run_for(soc::kSecond);
    if (service.reports.empty()) return {0, 0};
    const auto counts = Reader(service.reports.back().data).read<s16>();
    return {counts * 2048.0 / 32768, service.reports.size()};
  }

  Booted machine;
  host::Session& session = machine.session;
  host::HubService& battery = machine.driver.service("batt-adc");
  host::HubService& display = machine.driver.service("disp-adc");
};

TEST(BatteryServiceWithoutAnalogConverter, ReturnsNoDataIfTheHostAsksForTheConvertersMaximum) {
  host::HubMachine machine("hubfw", {}, {.environment = {.has_converter = false}});
  machine.session.boot();
  host::HubService& battery = machine.driver.service("batt-adc");
  const host::HubAnswer counts = battery.get(kAdcMaxCounts);
  EXPECT_EQ(counts.status, IoStatus::ok);
  EXPECT_TRUE(counts.data.empty());
  EXPECT_EQ(battery.get(kAdcMaxFullScale).status, IoStatus::unsupported);
}

// The compass regularly receives the battery's current and the temperature, even if its chip needs neither.
TEST(BatteryService, DoesNotFillTheLogWhileItMeasures) {
  constexpr u32 kTemperature = 'TP2d';
  using Compass = soc::Environment::Options::Compass;
  for (const Compass compass : {Compass::hscdtd602a, Compass::tld3170}) {
    host::HubMachine machine("hubfw", {}, {.environment = {.compass = compass}});
    machine.session.boot();
    machine.controller.keys[kTemperature] = host::HubMessageData(8);
    EXPECT_EQ(machine.controller.connect(), IoStatus::ok);
    host::HubService& battery = machine.driver.service("batt-adc");
    EXPECT_EQ(battery.command(kAdcStart, bytes_of(u32{31'250})).status, IoStatus::ok);
    machine.session.run_for(100 * soc::kMillisecond);
    battery.reports.clear();
    machine.session.syslog.lines.clear();
    machine.session.run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(battery.reports.size()), 32, 1);
    for (const host::LogLine& line : machine.session.syslog.lines) ADD_FAILURE() << to_text(line);
  }
}

TEST_F(AnalogConverter, MeasuresTheInputWithTheHighestPriority) {
  command(battery, kAdcStart, 31'250);
  auto [level, count] = measure(battery);
  EXPECT_NEAR(level, 100, 0.1);
  EXPECT_NEAR(static_cast<double>(count), 32, 1);

  command(display, kAdcEnableClient);
  std::tie(level, count) = measure(display);
  EXPECT_NEAR(level, -500, 0.1);
  EXPECT_NEAR(static_cast<double>(count), 860, 5);
  EXPECT_EQ(measure(battery).second, 0u);

  command(display, kAdcDisableClient);
  EXPECT_EQ(measure(display).second, 0u);
  EXPECT_NEAR(measure(battery).first, 100, 0.1);
  command(battery, kAdcStop);
  EXPECT_EQ(measure(battery).second, 0u);
}

TEST_F(AnalogConverter, MeasuresTheRequestedInputWhenItAnswersAgain) {
  soc::Sn1902036& chip = machine.board.environment.converter;
  for (const bool has_measured : {false, true}) {
    if (has_measured) command(battery, kAdcStart, 31'250);
    chip.answers = false;
    display.command(kAdcEnableClient);
    chip.answers = true;
    session.run_for(soc::kSecond);
    EXPECT_NEAR(measure(display).first, -500, 0.1) << has_measured;
    command(display, kAdcDisableClient);
  }
}

// The host starts and stops measurements while all sensors are suspended.
TEST_F(AnalogConverter, AppliesRequestsWhenASuspensionEnds) {
  host::HubService& application = machine.driver.service("HMXApp");
  for (const bool on : {true, false}) {
    command(application, kSelectLoadTests, 1);
    command(display, on ? kAdcEnableClient : kAdcDisableClient);
    EXPECT_EQ(measure(display).second, 0u);
    command(application, kSelectLoadTests, 0);
    EXPECT_NEAR(static_cast<double>(measure(display).second), on ? 860 : 0, 5);
  }
}

TEST_F(AnalogConverter, AveragesTheDisplayCurrentOverEachFrame) {
  constexpr u32 kFramePin = 102, kFrames = 10;
  command(display, kAdcStartSampling);
  for (u32 frame = 0; frame <= kFrames; ++frame) {
    for (const bool level : {true, false}) machine.board.pins.drive(kFramePin, level);
    session.run_for(soc::kMillisecond);
    machine.board.environment.converter.inputs[soc::Sn1902036::kDisplayInputIndex] = 10 * frame;
    session.run_for(15 * soc::kMillisecond);
  }
  const auto answer = display.command(kAdcStopSampling, {}, 4096);
  Reader reader(answer.data);
  ASSERT_EQ(reader.read<u32>(), kFrames);
  u64 last = 0;
  for (u32 frame = 0; frame < kFrames; ++frame) {
    const u64 start = reader.read<u64>();
    if (last) {
      EXPECT_NEAR(static_cast<double>(start - last), 16'000, 50);
    }
    last = start;
    EXPECT_NEAR(reader.read<s16>() / 16.0, 10.0 * frame, frame ? 2 : 40) << frame;
  }
}

// The battery's current disturbs the compass. The compass driver gets the measured current while the host is awake.
TEST_F(AnalogConverter, MeasuredBatteryCurrentCorrectsTheCompassField) {
  constexpr u32 kCoefficients = 217;
  host::HubService& compass = machine.driver.service("compass");
  const auto measure_field = [&] {
    session.run_for(200 * soc::kMillisecond);
    return from_q16(Reader(compass.reports.back().data).read<HMX_motion_sample>().x);
  };
  EXPECT_EQ(compass.set(kReportInterval, u32{10'000}), IoStatus::ok);
  const float before = measure_field();
  EXPECT_EQ(compass.set(kCoefficients, std::array<s32, 4>{0, 6554, 0, 0}), IoStatus::ok);
  EXPECT_NEAR(measure_field(), before - 0.1 * 150, 0.3) << "100 mV are 150 mA";

  command(battery, kAdcStart, 31'250);
  command(battery, kAdcStop);
  machine.board.environment.converter.inputs[soc::Sn1902036::kBatteryInputIndex] = 200;
  EXPECT_NEAR(measure_field(), before - 0.1 * 300, 0.3) << "also when the host does not look any more";
  command(battery, kAdcStart, 31'250);
  EXPECT_EQ(compass.set(kSuspended, u32{1}), IoStatus::ok);
  EXPECT_NEAR(static_cast<double>(measure(battery).second), 32, 1) << "nor does the host need the compass";
}

// When the compass stops, some of its samples have not been read yet, because its clients allow latency.
TEST_F(AnalogConverter, StopsMeasuringTheBatteryWhenTheCompassStops) {
  host::HubService& compass = machine.driver.service("compass");
  EXPECT_EQ(compass.set(kLatency, u32{100'000}), IoStatus::ok);
  EXPECT_EQ(compass.set(kReportInterval, u32{10'000}), IoStatus::ok);
  EXPECT_GT(measure(battery).second, 0u);
  EXPECT_EQ(compass.set(kSuspended, u32{1}), IoStatus::ok);
  EXPECT_EQ(measure(battery).second, 0u);
}
}  // namespace
