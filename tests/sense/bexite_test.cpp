// needs: images/sensefw_wx74
// The optical front end of the second generation, driven directly by the host.
#include "soc/sense/bexite.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "host/sense/machine.h"
#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/frame.h"
#include "tests/sense/host_steps.h"

namespace {
using Bytes = host::SensingHost::Bytes;

#pragma pack(push, 1)
struct RawFrame {
  u8 report;
  u16 first_word;
  u64 time;
  u16 status[3];
  u64 samples[kBexiteSampleCount];
  u8 zero;
};
#pragma pack(pop)

struct BexiteTest : testing::Test {
  BexiteTest() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
    set(48, {1});
    set(60, {1});
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
    EXPECT_EQ(get(50), Bytes{0}) << "it is up and rests";
  }

  void set(u8 report, const Bytes& data, IoStatus wanted = IoStatus::ok) {
    EXPECT_EQ(host.set(kOptical, report, data).status, wanted) << int{report};
  }
  Bytes get(u8 report) { return host.get(kOptical, report).data; }
  u32 error(u32 number) { return host::value_at<u32>(get(77), 4 * number); }
  u32 sent_reports() { return host::value_at<u32>(get(0xA0), 12); }

  // Measures 64 times a second with one slot. The front end has two resources (sets of slots), which measure at the
  // same time; this slot belongs to the first one.
  void measure(u8 led = 2) {
    set(51, {0, 2});
    set(53, {1, led, 0, 0, 0, 0, 0, 0, 0});
    set(69, {0, 0, 0, 0, 0});
    set(55, {255, 0, 0, 0, 0, 0, 0, 0});
    set(50, {1});
  }
  // Writes registers and changes a setting, which together do not fit into one list of commands for the chip.
  void exceed_one_command_list() {
    constexpr u8 kRegisters = 92;
    Bytes range{0, kRegisters};
    range.resize(range.size() + 2 * kRegisters, 0);
    for (int i = 0; i < 4; ++i) set(64, range);  // together, these take 380 of the list's 400 words
    set(64, range, IoStatus::error);
    range.resize(2 + 2 * 18);
    range[1] = 18;
    set(64, range);
    set(51, {0, 2});
  }
  std::vector<RawFrame> frames() const {
    std::vector<RawFrame> frames;
    for (const host::SensingReport& report : host.reports)
      if (report.interface == kOptical && report.bytes[0] == 0x30 && report.bytes.size() == sizeof frames[0])
        frames.push_back(host::value_at<RawFrame>(report.bytes, 0));
    return frames;
  }

  static constexpr soc::Time kPeriod = soc::kSecond * 512 / 32768;
  host::SensingMachine machine{"sensefw_wx74"};
  host::SensingHost& host = machine.host;
};

TEST_F(BexiteTest, MeasuresLight) {
  constexpr double kFullLight = 9'000'000;  // value if all light were reflected, at gain 6
  machine.skin.pulse_depth = 0;
  machine.skin.reflectance = 0.25;
  const u32 sent_before = sent_reports();
  host.reports.clear();
  measure();
  machine.session.run_for(20 * kPeriod + kPeriod / 2);
  const auto all = frames();
  ASSERT_EQ(all.size(), 20u);
  for (std::size_t i = 0; i < all.size(); ++i) {
    EXPECT_EQ(all[i].time - all[0].time, i * 24'000'000 * 512 / 32768);
    for (u32 half = 0; half < 2; ++half) {
      const BexiteSampleWord lit{all[i].samples[2 * half]}, dark{all[i].samples[2 * half + 1]};
      EXPECT_EQ(lit.half, half);
      EXPECT_EQ(dark.is_second, 1u);
      EXPECT_NEAR(static_cast<double>(dark.value), 0.02 * kFullLight, 2);
      EXPECT_NEAR(static_cast<double>(lit.value - dark.value), 0.25 * kFullLight, 2);
    }
    EXPECT_EQ(all[i].samples[4], 0u);
  }
  set(48, {0}, IoStatus::error);
  set(50, {0});
  EXPECT_EQ(get(50), Bytes{255}) << "it is stopping";
  machine.session.run_for(2 * kPeriod);
  EXPECT_EQ(get(50), Bytes{0});
  EXPECT_EQ(frames().size(), 21u) << "the last one says that it has stopped";
  EXPECT_EQ(sent_reports() - sent_before, 21u) << "the device's status counts them";
  set(48, {0});
}

// The front end's thread may execute a request after the host's next one, for example while it processes a frame.
TEST_F(BexiteTest, ReturnsTheRequestedStateAtOnce) {
  for (soc::Time early = 0; early < 12 * soc::kMicrosecond; early += 2 * soc::kMicrosecond) {
    measure();
    EXPECT_EQ(get(50), Bytes{1});
    host.reports.clear();
    ASSERT_TRUE(machine.session.run_until([&] { return !frames().empty(); }));
    machine.session.run_for(kPeriod - early);
    set(50, {0});
    EXPECT_EQ(get(50), Bytes{255}) << early << " ns";
    machine.session.run_for(3 * kPeriod);
    EXPECT_EQ(get(50), Bytes{0});
  }
}

TEST_F(BexiteTest, RestartsAfterEveryKindOfFailure) {
  auto& chip = dynamic_cast<soc::Bexite&>(*machine.optical_front_end);
  const struct {
    BexiteErrorCounter error;
    std::function<void()> fail;
  } kFailures[] = {{kUnexpectedResets,
                    [&] {
                      chip.set_power(false);
                      chip.set_power(true);
                    }},
                   {kBadChecksums, [&] { chip.wrong_answers = 1; }},
                   {kUnknownStatusBit14, [&] { chip.faults = 1 << 14; }}};
  for (const auto& [error, fail] : kFailures) {
    measure();
    machine.session.run_for(5 * kPeriod);
    fail();
    machine.session.run_for(200 * soc::kMillisecond);
    EXPECT_EQ(this->error(error), 1u) << error;
    EXPECT_EQ(get(50), Bytes{0}) << error;
  }
}

// Some LEDs have their own power supply. It is cut when there is too much light, until the host enables it again.
TEST_F(BexiteTest, CutsTheLedSupplyInTooMuchLight) {
  constexpr u32 kLeds = 45, kSupply = 103;
  constexpr u8 kGreen = 4;
  set(0x01, {2});
  measure(kGreen);
  machine.session.run_for(5 * kPeriod);
  EXPECT_TRUE(machine.pins.level(kSupply));
  EXPECT_TRUE(machine.pins.level(kLeds));
  machine.skin.daylight = 1;
  machine.session.run_for(5 * kPeriod);
  EXPECT_FALSE(machine.pins.level(kLeds));
  machine.skin.daylight = 0;
  machine.session.run_for(5 * kPeriod);
  EXPECT_FALSE(machine.pins.level(kLeds));
  EXPECT_EQ(host::value_at<u32>(get(62), 5), 1u) << "the number of saturated frames that led to the cut";
  set(0x01, {1});
  machine.session.run_for(kPeriod);
  EXPECT_TRUE(machine.pins.level(kLeds));
  set(50, {0});
  machine.session.run_for(3 * kPeriod);
  EXPECT_FALSE(machine.pins.level(kSupply));
  measure(kGreen);
  machine.session.run_for(5 * kPeriod);
  EXPECT_TRUE(machine.pins.level(kSupply));
  EXPECT_TRUE(machine.pins.level(kLeds)) << "the earlier cut still has an effect";
}

TEST_F(BexiteTest, ReportsTooMuchLightAndItsEnd) {
  constexpr u8 kGreen = 4, kOnlyReports = 3, kErrors = 77, kConfirmation = 0xAA, kTooMuchLight = 0x33;
  const auto told = [&] {
    return std::ranges::count_if(host.reports, [](const host::SensingReport& report) {
      return report.interface == kOptical && report.bytes[0] == kTooMuchLight;
    });
  };
  set(0x01, {kOnlyReports});
  measure(kGreen);
  machine.skin.daylight = 1;
  machine.session.run_for(5 * kPeriod);
  machine.skin.daylight = 0;
  machine.session.run_for(5 * kPeriod);
  EXPECT_EQ(told(), 2) << "that there is some, and that it is gone";
  EXPECT_GT(error(kExternalSupplySaturations), 0u);
  set(kErrors, {kConfirmation});
  machine.session.run_for(5 * kPeriod);
  EXPECT_EQ(told(), 2);
}

TEST_F(BexiteTest, ProgramsRegistersAndReadsThemBack) {
  set(53, {9, 0, 0, 0, 0, 0, 0, 0, 0}, IoStatus::bad_argument);
  set(53, {8, 1, 2, 3, 8, 4, 5, 6, 7}, IoStatus::error);
  Bytes slots = get(53);
  slots.resize(4);
  EXPECT_EQ(slots, (Bytes{8, 1, 2, 3})) << "what was right stays";
  set(51, {0, 0}, IoStatus::bad_argument);
  set(62, {100, 0, 4}, IoStatus::error);
  EXPECT_EQ(get(62)[0], 128);
  set(72, {1, 0});
  set(72, {0});
  EXPECT_EQ(get(72)[0], 0);
  set(74, {4});
  EXPECT_EQ(get(74), Bytes{4});
  set(64, {250, 6}, IoStatus::bad_argument);
  set(64, {0x80, 2, 0x34, 0x12, 0x78, 0x56});
  set(49, {1});
  set(65, {0x80, 2});
  EXPECT_EQ(get(65), (Bytes{0x34, 0x12, 0x78, 0x56}));
  EXPECT_EQ(get(65), Bytes{});
  EXPECT_EQ(machine.optical_front_end->get(0, 0x00) >> 6 & 3, 1u);

  Bytes window(512);
  std::ranges::generate(window, [i = 0]() mutable { return static_cast<u8>(i++ / 2); });
  set(64, {0x80, 1, 0xCD, 0xAB});
  set(66, window);
  set(66, window, IoStatus::error);
  set(49, {1});
  EXPECT_EQ(get(66), window);
  EXPECT_EQ(machine.optical_front_end->get(0, 0x80), 0xABCD);

  std::ranges::reverse(window);
  set(66, window);
  set(64, {0x80, 1, 0x12, 0xEF});
  set(49, {1});
  EXPECT_EQ(get(66), window);
  EXPECT_EQ(machine.optical_front_end->get(0, 0x80), 0xEF12);
}

TEST_F(BexiteTest, ReadsMoreRegistersThanOneCommandCan) {
  constexpr u8 kFirst = 0x60, kCount = 70;
  Bytes values(2 * kCount), range{kFirst, kCount};
  std::ranges::generate(values, [i = 0]() mutable { return static_cast<u8>(++i); });
  range.insert(range.end(), values.begin(), values.end());
  set(64, range);
  set(49, {1});
  set(65, {kFirst, kCount});
  EXPECT_EQ(get(65), values);
}

// If a register write and a setting change the same register, the later one takes effect.
TEST_F(BexiteTest, AppliesRegisterWritesAndSettingsInOrder) {
  constexpr u8 kRegister = 0xB0;
  set(64, {kRegister, 1, 0x34, 0x12});
  set(51, {0, 2});
  set(49, {1});
  machine.session.run_for(kPeriod);
  EXPECT_EQ(machine.optical_front_end->get(0, kRegister), 512u);
}

// If the host's register writes and the changed settings do not fit into one list of commands for the chip, the host
// receives an error. The register writes are then dropped, but the settings are applied later.
TEST_F(BexiteTest, RefusesChangesThatExceedOneCommandList) {
  constexpr u8 kPeriodRegister = 0xB0;
  exceed_one_command_list();
  for (const bool is_written : {false, true}) {
    set(49, {1}, is_written ? IoStatus::ok : IoStatus::error);
    EXPECT_EQ(machine.optical_front_end->get(0, kPeriodRegister) == 512, is_written);
  }
}

TEST_F(BexiteTest, StartsAndStopsDespiteChangesThatExceedOneCommandList) {
  for (const u8 on : {1, 0}) {
    exceed_one_command_list();
    set(50, {on});
    machine.session.run_for(5 * kPeriod);
    EXPECT_EQ(get(50), Bytes{on});
  }
}

// The host resets the chip, and sends register writes during the chip's start.
TEST_F(BexiteTest, StartsDespiteRegisterWritesDuringTheStart) {
  constexpr u8 kResetLines = 73;
  for (const u8 level : {0, 1}) set(kResetLines, {level, 1});
  machine.session.run_for(3 * soc::kMillisecond);
  exceed_one_command_list();
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(get(50), Bytes{0});
}

// The request to stop arrives at different times while the firmware starts the measurement.
TEST_F(BexiteTest, StopsEvenIfItHasNotStartedYet) {
  for (soc::Time delay = 0; delay < 10 * soc::kMicrosecond; delay += soc::kMicrosecond / 20) {
    HostStep{HostStep::send, kHidSet, kOptical, {50, 1}, nullptr, 0, delay}.perform(machine);
    set(50, {0});
    machine.session.run_for(3 * kPeriod);
    ASSERT_EQ(get(50), Bytes{0}) << delay << " ns";
  }
}

// The host starts a measurement and ends its direct control before the front end has sent all earlier commands.
TEST_F(BexiteTest, EndOfDirectControlCancelsAWaitingStart) {
  constexpr u8 kUnusedRegister = 0x40, kRegisters = 28;
  Bytes range{kUnusedRegister, kRegisters};
  range.resize(range.size() + 2 * kRegisters);
  for (int i = 0; i < 10; ++i) set(64, range);
  set(50, {1});
  set(48, {0});
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(get(50), Bytes{0});
}

// The host can select other ways of measuring, with which the algorithms do not work.
TEST_F(BexiteTest, HeartRateWorksAfterTheHostHasMeasuredInOtherWays) {
  constexpr u8 kDirect = 48, kModes[] = {52, 68}, kSampleModes[] = {54, 70}, kPhotodiodePairs = 57,
               kPairRegister = 0xA9, kDarkMeasurementRegister = 0xC2, kBeatMode = 6, kBeat = 0x88;
  for (const u8 report : kModes) set(report, {1});
  for (const u8 report : kSampleModes) set(report, {0});
  set(kPhotodiodePairs, Bytes(16, 4));
  set(64, {kDarkMeasurementRegister, 1, 0, 0});
  set(49, {1});
  EXPECT_NE(machine.optical_front_end->get(0, kPairRegister), 0);
  set(kDirect, {0});
  EXPECT_EQ(machine.optical_front_end->get(0, kPairRegister), 0);
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(host.set(kTelurix, 0, {kBeatMode}).status, IoStatus::ok);
  EXPECT_TRUE(machine.session.run_until(
      [&] {
        return std::ranges::any_of(host.reports, [](const host::SensingReport& report) {
          return report.interface == kTelurix && report.bytes[0] == kBeat;
        });
      },
      5 * soc::kSecond));
}

// The algorithms rely on all settings that the chip gets when it starts, including those that only the host changes.
TEST_F(BexiteTest, EndOfDirectControlRestoresAllSettings) {
  constexpr u8 kDirect = 48, kApply = 49, kWindowFunction = 66;
  const auto registers = [&] {
    std::array<u16, 256> all;
    for (u32 address = 0; address < all.size(); ++address)
      all[address] = machine.optical_front_end->get(0, address);
    return all;
  };
  set(kDirect, {0});
  const auto usual = std::pair(registers(), get(kWindowFunction));
  set(kDirect, {1});
  for (const u8 report : {58, 74, 79}) set(report, {1});
  set(kWindowFunction, Bytes(512, 1));
  set(kApply, {1});
  EXPECT_NE(registers(), usual.first);
  EXPECT_NE(get(kWindowFunction), usual.second);
  set(kDirect, {0});
  EXPECT_EQ(std::pair(registers(), get(kWindowFunction)), usual);
}

// A host can give up before it has sent its commands or fetched the registers that it has read. The next host must not
// find them.
TEST_F(BexiteTest, DirectControlBeginsWithoutAnEarlierHostsCommandsAndValues) {
  constexpr u8 kDirect = 48, kRegister = 0xD9;
  set(65, {kRegister, 1});
  set(64, {kRegister, 1, 0x34, 0x12});
  for (const u8 on : {0, 1}) set(kDirect, {on});
  set(49, {1});
  EXPECT_NE(machine.optical_front_end->get(0, kRegister), 0x1234);
  EXPECT_EQ(get(65), Bytes());
}

// The second generation lacks some reports of the first one.
TEST_F(BexiteTest, RejectsRequestsForFirstGenerationReports) {
  const struct {
    u8 first, last;
  } kGone[] = {{2, 2}, {8, 8}, {10, 31}, {43, 47}, {178, 191}, {200, 207}, {211, 212}};
  for (const auto& [first, last] : kGone)
    for (u32 report = first; report <= last; ++report)
      EXPECT_EQ(host.get(kOptical, static_cast<u8>(report)).status, IoStatus::unsupported) << report;
}
}  // namespace
