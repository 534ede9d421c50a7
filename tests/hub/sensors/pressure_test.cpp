// needs: images/hubfw
// Measurements of the air pressure, with each model of barometer.
#include <gtest/gtest.h>

#include <algorithm>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/text.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
using Chip = soc::Environment::Options::Pressure;
using soc::Wrist;

struct Booted : host::HubMachine {
  explicit Booted(Chip chip) : HubMachine("hubfw", {}, {.environment = {.pressure = chip}}) {
    session.boot();
  }
};

struct WithChip : testing::Test {
  explicit WithChip(Chip chip) : machine(chip) {}

  void request(u32 interval, u32 latency = 0) {
    EXPECT_EQ(pressure.set(kLatency, latency), IoStatus::ok);
    EXPECT_EQ(pressure.set(kReportInterval, interval), IoStatus::ok);
  }
  std::vector<host::HubReport> run_for(soc::Time duration) {
    pressure.reports.clear();
    session.run_for(duration);
    return std::move(pressure.reports);
  }

  Booted machine;
  host::Session& session = machine.session;
  soc::Environment& chips = machine.board.environment;
  host::HubService& pressure = machine.driver.service("pressure");
};

struct Barometer : WithChip, testing::WithParamInterface<Chip> {
  Barometer() : WithChip(GetParam()) {}
};

TEST_P(Barometer, MeasuresTheHeightOfTheWrist) {
  machine.board.start_movements({{Wrist::still, 1}, {Wrist::raised, 1}, {Wrist::lowered, 1}});
  chips.bap482.temperature = chips.early_bap482.temperature = -4;
  request(40'000);
  const auto reports = run_for(4 * soc::kSecond);
  ASSERT_GT(reports.size(), 95u);
  for (const host::HubReport& report : reports) {
    const auto sample = Reader(report.data).read<HMX_pressure_sample>();
    const double truth = machine.board.wrist.readings_at(static_cast<double>(report.time) / 1e6).pressure;
    EXPECT_NEAR(sample.pressure / 65.536, truth, 0.05) << report.time;
    EXPECT_EQ(from_q16(sample.temperature), -4);
  }
}

// The barometer has to be stopped before its rate can change.
TEST_P(Barometer, DeliversSamplesAtEachRequestedRate) {
  const struct {
    u32 interval, least, most;  // interval in microseconds, and expected number of reports per second
  } wishes[] = {{40'000, 24, 32}, {160'000, 5, 9}, {0, 0, 0}, {80'000, 11, 17}, {40'000, 24, 32}};
  u64 last = 0;
  session.run_for(soc::kSecond);
  for (const auto& [interval, least, most] : wishes) {
    request(1'000'000);
    request(interval);
    session.run_for(50 * soc::kMillisecond);
    const auto reports = run_for(soc::kSecond);
    EXPECT_GE(reports.size(), least) << interval;
    EXPECT_LE(reports.size(), most) << interval;
    for (const host::HubReport& report : reports) EXPECT_GT(report.time, std::exchange(last, report.time));
  }
}

TEST_P(Barometer, MeasurementsResumeWhenTheChipAnswersAgain) {
  request(40'000);
  chips.bap482.answers = chips.early_bap482.answers = false;
  EXPECT_EQ(run_for(soc::kSecond).size(), 0u);
  chips.bap482.answers = chips.early_bap482.answers = true;
  session.run_for(2 * soc::kSecond);
  EXPECT_GE(run_for(soc::kSecond).size(), 24u);
}

// The pressure is corrected with the accelerometer's samples, but must not wait for them forever.
TEST_P(Barometer, ContinuesWhileTheAccelerometerIsSuspended) {
  constexpr u32 kPressureCompensation = 211;
  constexpr u32 kAMinute = 60;
  request(16'666);
  EXPECT_EQ(pressure.set(kPressureCompensation, std::array<u32, 7>{0, 65'536'000}), IoStatus::ok);
  EXPECT_GE(run_for(soc::kSecond).size(), 22u);
  EXPECT_EQ(machine.driver.service("accel").set(kSuspended, u32{1}), IoStatus::ok);
  EXPECT_GE(run_for(kAMinute * soc::kSecond).size(), 22u * kAMinute);
}
INSTANTIATE_TEST_SUITE_P(Chips, Barometer, testing::Values(Chip::bap482, Chip::early_bap482));

struct Bap482 : WithChip {
  Bap482() : WithChip(Chip::bap482) {}
};

TEST_F(Bap482, CollectsSamplesForClientsThatAllowLatency) {
  std::vector<u64> measured;
  chips.bap482.on_sample = [&](soc::Time now) { measured.push_back(now / soc::kMicrosecond); };
  for (const u32 latency : {0, 100'000, 1'000'000}) {
    request(16'666, latency);
    session.run_for(soc::kSecond);
    const auto reports = run_for(2 * soc::kSecond);
    EXPECT_NEAR(static_cast<double>(reports.size()), 120, 15) << latency;
    for (const host::HubReport& report : reports) {
      const auto next = std::ranges::lower_bound(measured, report.time - 20);
      ASSERT_NE(next, measured.end());
      EXPECT_NEAR(static_cast<double>(*next), static_cast<double>(report.time), 20) << latency;
    }
  }
}

// The chip ignores new settings until it has been stopped.
TEST_F(Bap482, ChangesItsRateAlthoughItDidNotAnswerTheFirstRequest) {
  u32 samples = 0;
  chips.bap482.on_sample = [&](soc::Time) { ++samples; };
  request(8'333);
  session.run_for(soc::kSecond);
  EXPECT_GT(std::exchange(samples, 0), 100u);
  chips.bap482.answers = false;
  EXPECT_NE(pressure.set(kReportInterval, u32{0}), IoStatus::ok);
  chips.bap482.answers = true;
  session.run_for(soc::kSecond);
  samples = 0;
  session.run_for(soc::kSecond);
  EXPECT_LT(samples, 50u);
}

// The barometer contains a heater of parallel resistors, called lines. The driver switches on as many of them as result
// in the resistance that the host has set.
TEST_F(Bap482, BuiltInHeaterHasTheRequestedResistance) {
  constexpr u32 kTargetResistance = 212, kHeat = 59;
  const auto heat = [&](const std::array<u8, 4>& setup) {
    return Reader(pressure.command(kHeat, bytes_of(setup)).data).read<std::array<u8, 4>>();
  };
  EXPECT_EQ(heat({1, 255, 0, 0}), (std::array<u8, 4>{1, 0, 0, 0}));
  EXPECT_EQ(pressure.set(kTargetResistance, u32{10'000}), IoStatus::ok);
  EXPECT_EQ(heat({1, 255, 5, 2}), (std::array<u8, 4>{1, 41, 5, 2}));
  EXPECT_EQ(heat({0, 0, 0, 0}), (std::array<u8, 4>{}));
  EXPECT_EQ(pressure.command(kHeat, bytes_of(u8{1})).status, IoStatus::bad_argument);
}

TEST_F(Bap482, ShowsChangesOfItsSettingsInTheCrashLog) {
  constexpr u32 kSettings = 10, kSize = 32, kInterval = 16;
  for (const u32 interval : {40'000, 20'000, 20'000}) {
    request(interval);
    session.run_for(50 * soc::kMillisecond);
  }
  const auto* const log = session.request_crash_log();
  ASSERT_TRUE(log);
  const auto section = std::ranges::find(log->other_sections, u32{'Pres'}, &host::CrashLog::Section::tag);
  ASSERT_NE(section, log->other_sections.end());
  ASSERT_EQ(section->data.size(), kSettings * kSize);
  std::vector<u32> intervals;
  for (u32 i = 0; i < kSettings; ++i)
    intervals.push_back(Reader(std::span(section->data).subspan(i * kSize + kInterval)).read<u32>());
  EXPECT_EQ(std::ranges::count(intervals, 16'666u), 1) << "the repeated request changes nothing";
}

TEST_F(Bap482, UsesItsFactoryCalibration) {
  constexpr u32 kCalibration = 11;
  std::array<s32, 20> record{9, 0, 0, 1000 * 256};
  EXPECT_EQ(pressure.set(kCalibration, std::array<s32, 2>{9}), IoStatus::bad_argument);
  EXPECT_EQ(pressure.set(kCalibration, record), IoStatus::ok);
  request(40'000);
  const auto reports = run_for(soc::kSecond);
  ASSERT_FALSE(reports.empty());
  const double truth = machine.board.wrist.readings_at(0).pressure;
  EXPECT_NEAR(Reader(reports[0].data).read<HMX_pressure_sample>().pressure / 65.536, truth - 1000, 0.05);
}
}  // namespace
