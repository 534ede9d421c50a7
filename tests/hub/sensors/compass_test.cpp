// needs: images/hubfw
// Measurements of the magnetic field, with each model of compass.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
using Chip = soc::Environment::Options::Compass;
using soc::Vector, soc::Wrist;

struct Booted : host::HubMachine {
  explicit Booted(Chip chip) : HubMachine("hubfw", {}, {.environment = {.compass = chip}}) {
    board.environment.compass.cross_axis = {20, -35, 12, 8, -60, 100};
    session.boot();
  }
};

struct WithChip : testing::Test {
  explicit WithChip(Chip chip) : machine(chip) {}

  void request(u32 interval) { EXPECT_EQ(compass.set(kReportInterval, interval), IoStatus::ok); }
  std::vector<host::HubReport> run_for(soc::Time duration) {
    compass.reports.clear();
    session.run_for(duration);
    return std::move(compass.reports);
  }
  static Vector field_of(const host::HubReport& report) {
    const auto sample = Reader(report.data).read<HMX_motion_sample>();
    return {from_q16(sample.x), from_q16(sample.y), from_q16(sample.z)};
  }
  Vector measure() {
    session.run_for(50 * soc::kMillisecond);
    const auto reports = run_for(50 * soc::kMillisecond);
    return reports.empty() ? Vector{} : field_of(reports.back());
  }
  void expect_near(Vector a, Vector b) { EXPECT_LT(norm(a - b), 0.15) << a.x << ' ' << a.y << ' ' << a.z; }

  Booted machine;
  host::Session& session = machine.session;
  soc::Magnetometer& chip = machine.board.environment.compass;
  host::HubService& compass = machine.driver.service("compass");
};

struct Compass : WithChip, testing::WithParamInterface<Chip> {
  Compass() : WithChip(GetParam()) {
    if (GetParam() == Chip::tld3170) chip.cross_axis = {};
  }
};

TEST_P(Compass, MeasuresTheFieldAtTheWrist) {
  machine.board.start_movements({{Wrist::still, 1}, {Wrist::lowered, 1}, {Wrist::raised, 1}});
  for (const u32 interval : {20'000u, 10'000u, 5'000u}) {
    request(interval);
    session.run_for(50 * soc::kMillisecond);
    const auto reports = run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(reports.size()), 1e6 / interval, 5) << interval;
    for (const host::HubReport& report : reports)
      expect_near(field_of(report),
                  machine.board.wrist.readings_at(static_cast<double>(report.time) / 1e6).field);
  }
}

TEST_P(Compass, IsRecognizedByTheDriverOfItsModel) {
  const bool is_tld3170 = GetParam() == Chip::tld3170;
  EXPECT_TRUE(
      session.syslog.has_line(is_tld3170 ? "TLD3170TE00 device found." : "HSCDTD602A(0) device found."));
}

// The charging current and the chip's temperature disturb the measured field. The driver subtracts both effects, with
// coefficients from the host. The host also provides the current; the chip measures its own temperature.
TEST_P(Compass, CompensatesKnownDisturbances) {
  constexpr u32 kChargerVersion = 212, kChargerCurrent = 213, kChargerCoefficients = 214,
                kChipTemperatureCorrection = 226;
  const auto fixed = [](double value, double one) { return static_cast<s32>(value * one); };
  request(10'000);
  const Vector truth = machine.board.wrist.readings_at(0).field;
  EXPECT_EQ(compass.set(kChargerCurrent, u64{2} << 16), IoStatus::unsupported);
  EXPECT_EQ(compass.set(kChargerVersion, u8{2}), IoStatus::ok);
  EXPECT_EQ(compass.set(kChargerCurrent, u64{2} << 16), IoStatus::ok);
  EXPECT_EQ(compass.set(kChargerCoefficients,
                        std::array<s32, 4>{0, fixed(1.5, 65536), fixed(-2, 65536), fixed(8, 65536)}),
            IoStatus::ok);
  chip.disturbance = {3, -4, 16};
  expect_near(measure(), truth);
  chip.disturbance = {3, -4, 16 + 25 * 0.125};
  EXPECT_EQ(compass.set(kChipTemperatureCorrection, std::array<s32, 4>{1, 0, 0, fixed(0.125, 256)}),
            IoStatus::ok);
  expect_near(measure(), truth);
}

TEST_P(Compass, DiscardsImpossibleJumpsButReportsANearbyMagnet) {
  request(10'000);
  measure();
  chip.disturbance = {600, 0, 0};
  EXPECT_GT(measure().x, 600);
  chip.disturbance = {};
  measure();
  chip.disturbance = {0, 2430, 0};
  EXPECT_NEAR(static_cast<double>(run_for(95 * soc::kMillisecond).size()), 8, 1) << "all but the first";
}

TEST_P(Compass, MeasurementsResumeWhenTheChipAnswersAgain) {
  request(10'000);
  measure();
  chip.answers = false;
  run_for(20 * soc::kMillisecond);
  EXPECT_EQ(run_for(soc::kSecond).size(), 0u);
  chip.answers = true;
  run_for(soc::kSecond);
  EXPECT_NEAR(static_cast<double>(run_for(soc::kSecond).size()), 100, 3);
}

TEST_P(Compass, HostCanRetryASuspensionThatTheChipDidNotAnswer) {
  request(20'000);
  chip.answers = false;
  EXPECT_NE(compass.set(kSuspended, u32{1}), IoStatus::ok);
  chip.answers = true;
  EXPECT_EQ(compass.set(kSuspended, u32{1}), IoStatus::ok);
  u32 samples = 0;
  chip.on_sample = [&](soc::Time) { ++samples; };
  session.run_for(soc::kSecond);
  EXPECT_EQ(samples, 0u);
}

TEST_P(Compass, KeepsItsRateIfTheChipDidNotAnswerARequestForAnother) {
  u32 samples = 0;
  chip.on_sample = [&](soc::Time) { ++samples; };
  request(10'000);
  chip.answers = false;
  EXPECT_NE(compass.set(kReportInterval, u32{5'000}), IoStatus::ok);
  chip.answers = true;
  request(10'000);
  EXPECT_EQ(compass.set(kRequestedChipMode, u8{1}), IoStatus::ok);
  samples = 0;
  session.run_for(soc::kSecond);
  EXPECT_NEAR(samples, 100, 2);
}

// Each access to a chip that blocks its link takes 50 ms. Several of them can follow each other directly, because the
// firmware also tries to start the chip again by itself.
TEST_P(Compass, HubSurvivesAChipThatBlocksItsLink) {
  constexpr struct {
    soc::Time silence_before, silence_after, pause;  // in milliseconds
    u32 interval;
  } kRequests[] = {{24, 9, 29, 5'000}, {49, 3, 26, 10'000}, {19, 8, 15, 10'000}, {41, 4, 20, 5'000}};
  for (auto& sequencer : machine.board.sequencers) sequencer.blocks_link_on_failure = true;
  request(10'000);
  session.run_for(soc::kSecond);
  for (const auto& [silence_before, silence_after, pause, interval] : kRequests) {
    chip.answers = false;
    session.run_for(silence_before * soc::kMillisecond);
    ignore(compass.set(kReportInterval, interval));
    session.run_for(silence_after * soc::kMillisecond);
    chip.answers = true;
    session.run_for(pause * soc::kMillisecond);
  }
  session.run_for(soc::kSecond);
  EXPECT_FALSE(run_for(soc::kSecond).empty());
}

TEST_P(Compass, AddsDiagnosticDataOnRequest) {
  constexpr u32 kBytes = 181;
  request(10'000);
  EXPECT_EQ(compass.set(kUnknownSetting88, u8{1}), IoStatus::ok);
  measure();
  const auto reports = run_for(20 * soc::kMillisecond);
  ASSERT_FALSE(reports.empty());
  ASSERT_EQ(reports[0].data.size(), sizeof(HMX_motion_sample) + kBytes);
  const auto head =
      Reader(std::span(reports[0].data).subspan(sizeof(HMX_motion_sample))).read<std::array<u32, 2>>();
  EXPECT_EQ(head, (std::array{2u, kBytes}));
}
INSTANTIATE_TEST_SUITE_P(Chips, Compass, testing::Values(Chip::hscdtd602a, Chip::tld3170));

struct Hscdtd602a : WithChip {
  Hscdtd602a() : WithChip(Chip::hscdtd602a) {}
};

TEST_F(Hscdtd602a, StopsTheImageOnlyAfterTenBadFrames) {
  request(10'000);
  measure();
  chip.bad_frames = 9;
  EXPECT_NEAR(static_cast<double>(run_for(200 * soc::kMillisecond).size()), 11, 1);
  chip.bad_frames = 10;
  EXPECT_THROW(run_for(soc::kSecond), std::exception);
}

struct Tld3170 : WithChip {
  Tld3170() : WithChip(Chip::tld3170) { chip.cross_axis = {}; }

  bool passes(u32 command, u8 coil) {
    const auto answer = compass.command(command, bytes_of(coil));
    return answer.status == IoStatus::ok && answer.data.at(0) == std::byte{0xFF};
  }
};

TEST_F(Tld3170, CompassMeasuresNormallyAfterARefusedCoilTest) {
  constexpr u32 kAllCoils = 32, kControl = 0x17;
  request(10'000);
  const std::byte control = chip.register_contents()[kControl];
  chip.answers = false;
  EXPECT_FALSE(passes(kAllCoils, 0));
  chip.answers = true;
  request(5'000);
  request(10'000);
  EXPECT_EQ(chip.register_contents()[kControl], control);
}

TEST_F(Tld3170, CompassMeasuresCorrectlyAfterTestingItsCoils) {
  constexpr u32 kAllCoils = 32, kOneCoil = 34, kLastResult = 35;
  request(10'000);
  for (const bool are_sound : {true, false, true}) {
    chip.coils_are_sound = are_sound;
    EXPECT_EQ(passes(kAllCoils, 0), are_sound);
    for (const u8 coil : {1, 2, 3}) EXPECT_EQ(passes(kOneCoil, coil), are_sound) << int{coil};
    expect_near(measure(), machine.board.wrist.readings_at(0).field);
  }
  for (const u8 coil : {0, 4})
    EXPECT_EQ(compass.command(kOneCoil, bytes_of(coil)).status, IoStatus::bad_argument);
  for (const u32 command : {kAllCoils, kOneCoil, kLastResult})
    EXPECT_EQ(compass.command(command).status, IoStatus::no_space) << command;
}
}  // namespace
