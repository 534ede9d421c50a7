// needs: images/sensefw_wx72
// Tests the optical front end of the first generation, which the host drives directly.
#include <gtest/gtest.h>

#include "host/sense/machine.h"
#include "sense/variants/first_generation/orvane/errors.h"
#include "sense/variants/first_generation/orvane/frame.h"
#include "sense/variants/first_generation/orvane/registers.h"
#include "tests/sense/host_steps.h"

namespace {
using Bytes = host::SensingHost::Bytes;

struct FrontEndTest : testing::Test {
  FrontEndTest() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
    set(0x30, {1});
    set(0x6B, {1});
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
    EXPECT_EQ(get(0x32), Bytes{0}) << "it is up and rests";
  }

  void set(u8 report, const Bytes& data, IoStatus wanted = IoStatus::ok) {
    EXPECT_EQ(host.set(kOptical, report, data).status, wanted) << int{report};
  }
  Bytes get(u8 report) { return host.get(kOptical, report).data; }
  u32 error(u32 number) { return host::value_at<u32>(get(0x6C), 4 * number); }
  u32 sent_reports() { return host::value_at<u32>(get(0xA0), 12); }

  // Starts measuring with one slot, 64 times a second.
  void measure() {
    set(0x33, {0, 2});
    set(0x52, {0, 255});
    set(0x32, {1});
  }
  // Writes registers and changes settings, which together do not fit into one list of commands for the chip.
  void exceed_one_command_list() {
    for (int i = 0; i < 3; ++i) set(0x65, kPage);
    set(0x65, kPage, IoStatus::error);
    Bytes few{4, 0, 60, 0};
    few.resize(few.size() + 2 * 60);
    set(0x65, few);
    Bytes slots;
    for (u8 slot = 0; slot < 16; ++slot) slots.insert(slots.end(), {slot, 1});
    for (const u8 setting : {0x52, 0x54, 0x5C}) set(setting, slots);
  }
  std::vector<OrvaneRawFrame> frames() const {
    std::vector<OrvaneRawFrame> frames;
    for (const host::SensingReport& report : host.reports)
      if (report.interface == kOptical && report.bytes[0] == kRawFrameReportId &&
          report.bytes.size() == sizeof frames[0])
        frames.push_back(host::value_at<OrvaneRawFrame>(report.bytes, 0));
    return frames;
  }

  static constexpr soc::Time kPeriod = soc::kSecond * 512 / 32768;
  static constexpr u8 kRegisters = 250;
  const Bytes kPage = [] {
    Bytes page{4, 0, kRegisters, 0};
    page.resize(page.size() + 2 * kRegisters, 7);
    return page;
  }();
  host::SensingMachine machine{"sensefw_wx72"};
  host::SensingHost& host = machine.host;
};

TEST_F(FrontEndTest, MeasuresLight) {
  constexpr double kFullLight = 9'000'000;  // value if all light were reflected, at the slot's initial gain
  machine.skin.pulse_depth = 0;
  const u32 sent_before = sent_reports();
  measure();
  machine.session.run_for(20 * kPeriod + kPeriod / 2);
  const auto all = frames();
  ASSERT_EQ(all.size(), 20u);
  for (std::size_t i = 0; i < all.size(); ++i) {
    EXPECT_EQ(all[i].counter, i + 1);
    EXPECT_EQ(all[i].time - all[0].time, i * 24'000'000 * 512 / 32768);
    const u64 dark = all[i].samples[0].value >> 16 & 0xFF'FFFF, lit = all[i].samples[0].value >> 40;
    EXPECT_NEAR(static_cast<double>(dark), 0.02 * kFullLight, 2);
    EXPECT_NEAR(static_cast<double>(lit - dark), 0.5 * kFullLight, 2);
  }
  set(0x32, {0});
  machine.session.run_for(2 * kPeriod);
  EXPECT_EQ(get(0x32), Bytes{0});
  EXPECT_EQ(frames().size(), 22u) << "the last one says that it has stopped";
  EXPECT_EQ(sent_reports() - sent_before, 22u) << "the device's status counts them";
}

// All requests of a round arrive between the same two frames.
TEST_F(FrontEndTest, ObeysTheLastOfSeveralRequests) {
  measure();
  machine.session.run_for(5 * kPeriod);
  for (const u8 last : {1, 0}) {
    set(0x32, {0});
    set(0x32, {1});
    if (!last) set(0x32, {0});
    machine.session.run_for(5 * kPeriod);
    EXPECT_EQ(get(0x32), Bytes{last});
  }
}

TEST_F(FrontEndTest, RestartsAfterEveryKindOfFailure) {
  const auto recovers = [&](u32 number) {
    machine.session.run_for(200 * soc::kMillisecond);
    EXPECT_EQ(error(number), 1u) << number;
    EXPECT_NE(get(0x32), Bytes{255}) << number;
  };
  machine.optical_front_end->set_power(false);
  machine.optical_front_end->set_power(true);
  recovers(13);  // an unexpected restart of the chip
  measure();
  machine.session.run_for(5 * kPeriod);
  machine.optical_front_end->wrong_answers = 1;
  recovers(11);
  set(0x30, {0}, get(0x32) == Bytes{0} ? IoStatus::ok : IoStatus::error);
}

TEST_F(FrontEndTest, ProgramsRegistersAndReadsThemBack) {
  set(0x50, {1, 2, 3, 4, 5, 6});
  set(0x51, {2, 0, 2, 1, 0});
  EXPECT_EQ(get(0x51), (Bytes{2, 0, 2, 1, 0}));
  set(0x50, {1, 2, 10, 4, 5, 6}, IoStatus::error);
  set(0x51, {3, 0, 1, 1, 2}, IoStatus::error);
  EXPECT_EQ(get(0x51), (Bytes{3, 0, 1, 1, 2, 2, 0})) << "what was right stays";
  set(0x65, {1, 0x20, 2, 0, 0x34, 0x12, 0x78, 0x56});
  set(0x66, {1, 0x20, 2, 0}, IoStatus::not_ready);
  set(0x31, {1});
  set(0x66, {1, 0x20, 2, 0});
  EXPECT_EQ(get(0x66), (Bytes{0x34, 0x12, 0x78, 0x56}));
  EXPECT_EQ(machine.optical_front_end->get(0, 0x5A + 8), 5u);
  EXPECT_EQ(machine.optical_front_end->get(0, 0xA0 + 8) & 0xFFF, 0x654u);
}

TEST_F(FrontEndTest, RegistersAreReadableAfterARedundantStopRequest) {
  set(0x32, {0});
  set(0x66, {0, 0x12, 1, 0});
}

// If a register write and a setting change the same register, the later one takes effect.
TEST_F(FrontEndTest, AppliesRegisterWritesAndSettingsInOrder) {
  constexpr u8 kRegister = 0x12;
  set(0x65, {0, kRegister, 1, 0, 0x34, 0x12});
  set(0x33, {0, 2});
  set(0x31, {1});
  EXPECT_EQ(machine.optical_front_end->get(0, kRegister), 511u);
}

// If the host's register writes and the changed settings do not fit into one list of commands for the chip, the host
// receives an error. The register writes are then dropped, but the settings are applied later.
TEST_F(FrontEndTest, RefusesChangesThatExceedOneCommandList) {
  exceed_one_command_list();
  const auto last_register = [&] { return machine.optical_front_end->get(4, kRegisters - 1); };
  const auto last_slot = [&] { return machine.optical_front_end->get(1, 12 * 15 + 1) & 0xFF; };
  set(0x31, {1}, IoStatus::error);
  EXPECT_EQ(last_register(), 0u);
  EXPECT_EQ(last_slot(), 0u);
  set(0x31, {1});
  EXPECT_EQ(last_register(), 0u);
  EXPECT_EQ(last_slot(), 1u);
  for (int i = 0; i < 3; ++i) set(0x65, kPage);
  set(0x31, {1});
  EXPECT_EQ(last_register(), 0x707u);
}

TEST_F(FrontEndTest, StartsAndStopsDespiteChangesThatExceedOneCommandList) {
  for (const u8 on : {1, 0}) {
    exceed_one_command_list();
    set(0x32, {on});
    machine.session.run_for(5 * kPeriod);
    EXPECT_EQ(get(0x32), Bytes{on});
  }
}

// The host switches the chip off and on, and sends register writes during the chip's start.
TEST_F(FrontEndTest, StartsDespiteRegisterWritesDuringTheStart) {
  constexpr u8 kPower = 0x67;
  for (const u8 on : {0, 1}) set(kPower, {on});
  machine.session.run_for(8 * soc::kMillisecond);
  exceed_one_command_list();
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(get(0x32), Bytes{0});
  EXPECT_EQ(error(kFailedBringUps), 0u);
}

// The host requests a measurement and ends its direct control while the chip starts.
TEST_F(FrontEndTest, EndOfDirectControlCancelsAWaitingStart) {
  constexpr u8 kPower = 0x67;
  for (const u8 on : {0, 1}) set(kPower, {on});
  machine.session.run_for(8 * soc::kMillisecond);
  set(0x32, {1});
  set(0x30, {0});
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(get(0x32), Bytes{0});
}

// A host can give up before it has sent its commands or fetched the registers that it has read. The next host must not
// find them, and can read registers at once.
TEST_F(FrontEndTest, DirectControlBeginsWithoutAnEarlierHostsCommandsAndValues) {
  constexpr u8 kDirect = 0x30, kRegister = 0x13;
  set(0x66, {0, kRegister, 1, 0});
  set(0x65, {4, 0, 1, 0, 7, 0});
  for (const u8 on : {0, 1}) set(kDirect, {on});
  set(0x66, {0, kRegister, 1, 0});
  EXPECT_EQ(get(0x66).size(), 2u);
  set(0x31, {1});
  EXPECT_EQ(machine.optical_front_end->get(4, 0), 0);
}

// The algorithms cannot evaluate samples that the chip has calculated with another window function.
TEST_F(FrontEndTest, EndOfDirectControlRestoresTheWindowFunction) {
  constexpr u8 kDirect = 0x30, kApply = 0x31, kWindowFunction = 0x42;
  const Bytes usual = get(kWindowFunction), changed(512, 1);
  set(kWindowFunction, changed);
  set(kApply, {1});
  EXPECT_EQ(get(kWindowFunction), changed);
  set(kDirect, {0});
  EXPECT_EQ(get(kWindowFunction), usual);
}

TEST_F(FrontEndTest, RefusesRequestsWhileTheFailedChipIsOff) {
  machine.optical_front_end->wrong_answers = 1;
  set(0x66, {0, 0x12, 1, 0}, IoStatus::error);
  for (const u8 on : {1, 0}) set(0x32, {on}, IoStatus::error);
}

// The host repeats its request for a measurement until the restarted chip is ready.
TEST_F(FrontEndTest, MeasuresOnceARepeatedStartIsAccepted) {
  machine.optical_front_end->wrong_answers = 1;
  set(0x66, {0, 0x12, 1, 0}, IoStatus::error);
  while (host.set(kOptical, 0x32, {1}).status != IoStatus::ok) {
  }
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(get(0x32), Bytes{1});
}

// The request to stop arrives at different times while the firmware starts the measurement.
TEST_F(FrontEndTest, StopsEvenIfItHasNotStartedYet) {
  for (soc::Time delay = 0; delay < 10 * soc::kMicrosecond; delay += soc::kMicrosecond / 20) {
    HostStep{HostStep::send, kHidSet, kOptical, {0x32, 1}, nullptr, 0, delay}.perform(machine);
    set(0x32, {0});
    machine.session.run_for(3 * kPeriod);
    ASSERT_EQ(get(0x32), Bytes{0}) << delay << " ns";
    ASSERT_EQ(machine.optical_front_end->get(0, kOrvaneRunBit.address) & 1, 0u) << delay << " ns";
  }
}

// The host enables a slot while the firmware determines the enabled entries of all scan patterns.
TEST_F(FrontEndTest, EnablesSlotsThatAreSelectedDuringTheStart) {
  constexpr u8 kPatterns = 8, kSelected = 0x56, kEnabledEntries = 0x5F;
  Bytes patterns{kPatterns}, sequence{kPatterns};
  for (u8 pattern = 0; pattern < kPatterns; ++pattern) {
    patterns.insert(patterns.end(), {pattern, 9, 0, 1, 2, 3, 4, 5, 6, 7, 8});
    sequence.insert(sequence.end(), {pattern, pattern});
  }
  set(0x50, patterns);
  set(0x51, sequence);
  set(0x32, {1});
  machine.session.run_for(10 * soc::kMicrosecond);
  set(kSelected, {0, 1});
  set(0x31, {1});
  machine.session.run_for(2 * kPeriod);
  EXPECT_EQ(machine.optical_front_end->get(0, kEnabledEntries) & 1, 1u);
}

TEST_F(FrontEndTest, ReportsHowManyRecentFramesWereSaturated) {
  constexpr u8 kForcedReaction = 0x01, kSwitchesOff = 2, kWatched = 0x55, kLimits = 0x6F;
  constexpr u32 kFramesInWindow = 4096 / 512;
  set(kForcedReaction, {kSwitchesOff});
  set(kWatched, {0, 1});
  set(kLimits, {0, 16, 255});
  machine.skin.daylight = 1000;
  measure();
  machine.session.run_for(20 * kPeriod);
  EXPECT_EQ(host::value_at<u32>(get(kLimits), 5), kFramesInWindow);
}
}  // namespace
