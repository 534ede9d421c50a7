// needs: images/sensefw_wx74 images/sensefw_wx76
// Tests the second generation's kelsund chip, which the firmware reaches through the second sensing coprocessor.
#include "sense/kelsund_chip/protocol.h"
#include "tests/sense/kelsund.h"

namespace {
using Bytes = host::SensingHost::Bytes;
using host::value_at;
constexpr u8 kManual = 0x30, kEntries = 0x41, kRaw = 0x32;

struct StreamedKelsundTest : testing::Test, KelsundFixture {
  StreamedKelsundTest() : KelsundFixture("sensefw_wx74") {}
  void boot() {
    machine.session.boot();
    ASSERT_TRUE(machine.session.run_until([&] { return host.devices.contains(kKelsund); }));
    EXPECT_EQ(host.trigger(kKelsund), IoStatus::ok);
    machine.session.run_for(100 * soc::kMillisecond);
    host.reports.clear();
  }
};
constexpr std::size_t kFlags = 23 + 4, kDetail = 23 + 8, kLevel = 23 + 12, kEntrySize = 18;

TEST_F(StreamedKelsundTest, StreamsUntilItIsStopped) {
  boot();
  EXPECT_FALSE(machine.second_coprocessor.is_up()) << "nobody needs it";
  EXPECT_EQ(set_mode(1), IoStatus::unsupported);
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_TRUE(machine.second_coprocessor.is_up());
  EXPECT_EQ(set_mode(kOff), IoStatus::ok);
  run();
  EXPECT_FALSE(machine.second_coprocessor.is_up());
  const auto reports = sent(kEntries);
  ASSERT_GE(reports.size(), 4u);
  for (u32 i = 0; i < reports.size(); ++i) {
    EXPECT_EQ(reports[i].size(), 311u);
    EXPECT_EQ(value_at<u16>(reports[i], 1), i);
    EXPECT_EQ(reports[i][4], 16);
    EXPECT_EQ(value_at<u32>(reports[i], 17), 0x200'0000u) << "the scale";
    if (i) {
      EXPECT_EQ(value_at<u64>(reports[i], 9) - value_at<u64>(reports[i - 1], 9), 1024u)
          << "a second has 32 reports";
    }
  }
  EXPECT_EQ(value_at<u32>(reports[0], kFlags) & 0x18, 0x8u) << "the first entry";
  EXPECT_EQ(value_at<u32>(reports.back(), kFlags + 15 * kEntrySize) & 0x18, 0x10u) << "the last one";
  EXPECT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_GE(sent(kEntries).size(), 4u) << "it can be started again";
  constexpr u32 kMaxQueuedFrames = 1, kMarkedSamples = 8;
  EXPECT_EQ(errors(kMaxQueuedFrames), 1u);
  EXPECT_EQ(errors(kMarkedSamples), 0u);
}

TEST_F(StreamedKelsundTest, IsAnnouncedAsReadyOnlyAfterTheLinkIsOff) {
  std::optional<bool> was_up;
  host.on_report = [&](const host::SensingReport& report) {
    const auto change = host::decode_report<DeviceStateChange>(report, kComm, kStateChange);
    if (change && change->interface == kKelsund) was_up = machine.second_coprocessor.is_up();
  };
  boot();
  EXPECT_EQ(was_up, false);
}

// If only the image restarts, the chip and the second coprocessor are still streaming.
TEST_F(StreamedKelsundTest, StreamsAgainAfterTheImageRestarts) {
  boot();
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  host.reset_connection();
  boot();
  EXPECT_FALSE(machine.second_coprocessor.is_up());
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_GE(sent(kEntries).size(), 4u);
}

// If only the image restarts, the host's setting has its default value again, and the clock must match it.
TEST_F(StreamedKelsundTest, StopsSharingItsClockWhenTheImageRestarts) {
  constexpr u8 kSharesClock = 0x07;
  constexpr u64 kControl = 0x24, kRuns = 1 << 1;
  boot();
  EXPECT_EQ(host.set(kKelsund, kSharesClock, {1}).status, IoStatus::ok);
  EXPECT_TRUE(machine.sync_clock.get(kControl) & kRuns);
  host.reset_connection();
  boot();
  EXPECT_EQ(host.get(kKelsund, kSharesClock).data, Bytes{0});
  EXPECT_FALSE(machine.sync_clock.get(kControl) & kRuns);
}

TEST_F(StreamedKelsundTest, StreamsAfterASlowCoprocessorStart) {
  machine.second_coprocessor.device_delay = 50 * soc::kMillisecond;
  boot();
  machine.session.run_for(100 * soc::kMillisecond);
  machine.second_coprocessor.device_delay = 0;
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_GE(sent(kEntries).size(), 4u);
  EXPECT_EQ(set_mode(kOff), IoStatus::ok);
  run();
  EXPECT_FALSE(machine.second_coprocessor.is_up());
}

// The chip shares its reset pin with the optical front end, so it can restart while its link is off. Here, the host
// switches the link on so briefly that it is off again when the firmware configures the chip.
TEST_F(StreamedKelsundTest, StreamsAfterItsLinkWentOffWhileItStarted) {
  constexpr u8 kHoldsLink = 0x09;
  boot();
  machine.second_coprocessor.read_delay = soc::kMillisecond / 2;
  machine.kelsund.set_power(false);
  machine.kelsund.set_power(true);
  run();
  for (const u8 on : {1, 0}) EXPECT_EQ(host.set(kKelsund, kHoldsLink, {on}).status, IoStatus::ok);
  run();
  EXPECT_FALSE(machine.second_coprocessor.is_up());
  EXPECT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_GE(sent(kEntries).size(), 4u);
}

// A reset of the chip would also reset the optical front end, so that the watch would no longer count as worn. Here, a
// calibration could not be sent before the chip restarted.
TEST_F(StreamedKelsundTest, StartsAfterARestartWithoutResettingTheChip) {
  constexpr u32 kResetPin = 44;
  boot();
  EXPECT_EQ(
      host.set_property(kKelsund, "cal-QzHC", Bytes{0xA5, 1, 16, 0, 1, 11, 12, 13, 14, 0, 0, 0, 0, 0, 0, 0}),
      IoStatus::ok);
  machine.second_coprocessor.device_delay = 50 * soc::kMillisecond;
  for (const u8 on : {1, 0}) host.set(kKelsund, kManual, {on});
  run();
  machine.second_coprocessor.device_delay = 0;
  machine.kelsund.set_power(false);
  machine.kelsund.set_power(true);
  run();
  u32 resets = 0;
  machine.pins.on_change = [&](u32 pin, bool level) { resets += pin == kResetPin && !level; };
  EXPECT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_GE(sent(kEntries).size(), 3u);
  EXPECT_EQ(resets, 0u);
}

TEST_F(StreamedKelsundTest, MarksSamplesOutsideTheAllowedRange) {
  boot();
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_EQ(host.set(kKelsund, 0x01, {1, 0, 31, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x01, {0, 0, 3, 0}).status, IoStatus::bad_argument);
  sent(kEntries);
  machine.kelsund.level = [i = 0]() mutable { return static_cast<s16>(++i % 2 ? 439 : 440); };
  machine.session.run_for(70 * soc::kMillisecond);
  const auto reports = sent(kEntries);
  ASSERT_FALSE(reports.empty());
  u32 in_window = 0;
  for (const Bytes& report : reports)
    for (u32 i = 0; i < 16; ++i) in_window += value_at<u32>(report, kFlags + i * kEntrySize) >> 9 & 1;
  EXPECT_NEAR(in_window, 31 * 16 / 64, 1);
  for (u32 i = 0; i < 16; ++i) {
    const bool is_out = value_at<s16>(reports.back(), kLevel + i * kEntrySize) == 440;
    EXPECT_EQ(value_at<u32>(reports.back(), kDetail + i * kEntrySize) >> 2 & 1, is_out) << i;
  }
}

TEST_F(StreamedKelsundTest, ResumesStreamingAfterAFault) {
  constexpr u16 kError12 = 1 << 12;
  boot();
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  expect_recovery(machine.kelsund, kError12, 4, kEntries);
}

TEST_F(StreamedKelsundTest, ResumesAfterItsCoprocessorRestarts) {
  boot();
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  machine.second_coprocessor.restart();
  machine.session.run_for(soc::kSecond);
  sent(kEntries);
  run();
  EXPECT_GE(sent(kEntries).size(), 5u);
  EXPECT_EQ(set_mode(kOff), IoStatus::ok);
  run();
  EXPECT_FALSE(machine.second_coprocessor.is_up());
}

// Requests for a chip that cannot be reached are carried out as soon as the chip is available.
TEST_F(StreamedKelsundTest, DelaysRequestsUntilItsCoprocessorIsReady) {
  constexpr soc::Time kDelay = 25 * soc::kMillisecond;
  constexpr u8 kMark = 0x01, kMarkRegister = 0x0F, kRange = 0x04;
  constexpr u32 kFirstMark = 1 << 14;
  boot();
  machine.second_coprocessor.device_delay = kDelay;
  for (u32 round = 0; round < 3; ++round) {
    SCOPED_TRACE(round);
    ASSERT_EQ(set_mode(kStream), IoStatus::ok);
    run();
    EXPECT_GE(sent(kEntries).size(), 3u);
    machine.second_coprocessor.restart();
    machine.session.run_for((1 + 10 * round) * soc::kMillisecond);
    EXPECT_EQ(host.set(kKelsund, kMark, {1, 0, 31, 0}).status, IoStatus::ok);
    EXPECT_EQ(host.get(kKelsund, kMark).data, (Bytes{1, 0}));
    EXPECT_EQ(host.set(kKelsund, kRange, {1}).status, IoStatus::bad_argument) << "it runs";
    run();
    EXPECT_TRUE(machine.kelsund.get(0, kMarkRegister) & kFirstMark);
    EXPECT_GE(sent(kEntries).size(), 3u);
    machine.second_coprocessor.restart();
    machine.session.run_for(3 * soc::kMillisecond);
    EXPECT_EQ(set_mode(kOff), IoStatus::ok);
    run();
    EXPECT_FALSE(machine.second_coprocessor.is_up());
    EXPECT_EQ(host.get(kKelsund, kMode).data, Bytes{kOff});
  }
}

// If the host drives the chip directly, it receives an error when the chip cannot be reached.
TEST_F(StreamedKelsundTest, HostGetsAnErrorIfRequestsCannotReachTheChip) {
  boot();
  ASSERT_EQ(host.set(kKelsund, kManual, {1}).status, IoStatus::ok);
  machine.second_coprocessor.device_delay = 25 * soc::kMillisecond;
  machine.second_coprocessor.restart();
  machine.session.run_for(5 * soc::kMillisecond);
  EXPECT_EQ(host.set(kKelsund, 0x41, {0x50, 4, 0}).status, IoStatus::error);
  EXPECT_EQ(host.set(kKelsund, 0x40, {0x50, 1, 0, 5, 0}).status, IoStatus::error);
  run();
  EXPECT_EQ(host.set(kKelsund, 0x40, {0x50, 1, 0, 5, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x41, {0x50, 1, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kKelsund, 0x41).data, (Bytes{5, 0}));
}

TEST_F(StreamedKelsundTest, DiscardsRegisterValuesReadBeforeAChipRestart) {
  boot();
  ASSERT_EQ(host.set(kKelsund, kManual, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x41, {0x50, 4, 0}).status, IoStatus::ok);
  machine.kelsund.set_power(false);
  machine.kelsund.set_power(true);
  run();
  EXPECT_EQ(host.get(kKelsund, 0x41).data, Bytes{});
}

TEST_F(StreamedKelsundTest, ToleratesADuplicateAnswer) {
  constexpr u32 kChecksums = 10;
  boot();
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  machine.second_coprocessor.send(kCoprocessorDevice, 3, {});
  run();
  EXPECT_EQ(set_mode(kOff), IoStatus::ok);
  run();
  EXPECT_EQ(errors(kChecksums), 0u);
  EXPECT_FALSE(machine.second_coprocessor.is_up());
}

// The samples' scale is multiplied by the calibration's factor and divided by bits 4 to 11 of the optical front end's
// monitor register.
TEST_F(StreamedKelsundTest, AppliesItsCalibration) {
  constexpr u8 kOffset = 100, kFactor = 200;
  boot();
  EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  Bytes calibration{0xA5, 2, 16, 0, kOffset, 0, 0, 0, kFactor};
  calibration.resize(16);
  EXPECT_EQ(host.set_property(kKelsund, "cal-QzMF", calibration), IoStatus::ok);
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  const auto reports = sent(kEntries);
  ASSERT_FALSE(reports.empty());
  EXPECT_EQ(value_at<u32>(reports[0], 17), 0x200u * (65536 + 10) * 2);
  EXPECT_TRUE(value_at<u32>(reports[0], kFlags) & 0x800);
}

// The chip gets a calibration of its registers with the next start, also if its link is never switched off.
TEST_F(StreamedKelsundTest, AppliesACalibrationThatArrivesWhileTheLinkIsOn) {
  constexpr u8 kHoldLink = 0x09;
  constexpr u32 kTrims = 0xC0;
  boot();
  ASSERT_EQ(host.set(kKelsund, kHoldLink, {1}).status, IoStatus::ok);
  run();
  Bytes calibration{0xA5, 1, 16, 0, 1, 11, 12, 13, 14};
  calibration.resize(16);
  EXPECT_EQ(host.set_property(kKelsund, "cal-QzHC", calibration), IoStatus::ok);
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_EQ(machine.kelsund.get(0, kTrims), 11 | 12 << 8);
}

TEST_F(StreamedKelsundTest, LetsTheHostDriveTheChip) {
  boot();
  EXPECT_EQ(host.set(kKelsund, 0x40, {0x80, 1, 0, 5, 0}).status, IoStatus::not_permitted);
  ASSERT_EQ(host.set(kKelsund, kManual, {1}).status, IoStatus::ok);
  Bytes registers{0x00, 40, 0};
  for (u8 i = 0; i < 80; ++i) registers.push_back(i);
  registers[0] = 0x50;
  EXPECT_EQ(host.set(kKelsund, 0x40, registers).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x41, {0x50, 40, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kKelsund, 0x41).data, Bytes(registers.begin() + 3, registers.end()));
  EXPECT_EQ(host.set(kKelsund, 0x41, {250, 10, 0}).status, IoStatus::error);
  EXPECT_EQ(host.set(kKelsund, 0x41, {0x50, 1, 0}).status, IoStatus::ok);
  for (const u8 on : {0, 1}) EXPECT_EQ(host.set(kKelsund, kManual, {on}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kKelsund, 0x41).data, Bytes()) << "the values were for an earlier host";
  EXPECT_EQ(host.get(kKelsund, 0x04), (host::SensingHost::Answer{IoStatus::bad_argument, {0}}));
  EXPECT_EQ(host.set(kKelsund, 0x3C, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x34, {1}).status, IoStatus::ok);
  run();
  const auto raw = sent(kRaw);
  ASSERT_GE(raw.size(), 5u);
  EXPECT_EQ(raw[0].size(), 142u);
  EXPECT_EQ(host.set(kKelsund, 0x4A, {0, 1, 1}).status, IoStatus::error) << "this line has no driver";
  EXPECT_EQ(host.set(kKelsund, 0x4A, {1, 1, 1}).status, IoStatus::ok);
  EXPECT_TRUE(machine.pins.level(41));
}

// A chip that has stopped sends no more frames. The firmware must restart it, so that the host can leave direct mode.
TEST_F(StreamedKelsundTest, HostCanLeaveDirectModeEvenIfTheChipHasStopped) {
  constexpr u16 kHasStopped = 1 << 13;
  boot();
  EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
  run();
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_EQ(set_mode(kOff), IoStatus::ok);
  ASSERT_EQ(host.set(kKelsund, kManual, {1}).status, IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  machine.kelsund.faults = kHasStopped;
  machine.session.run_for(3 * soc::kSecond);
  EXPECT_EQ(host.set(kKelsund, kManual, {0}).status, IoStatus::ok);
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_GE(sent(kEntries).size(), 4u);
}

// The statistics count how often the queue's high-water mark rises. Clearing them does not reset the mark, so that only
// longer queues count afterwards.
TEST_F(StreamedKelsundTest, ClearingStatisticsDoesNotResetTheMaximumQueueLength) {
  constexpr u8 kMark = 0x01, kChoose = 0xA0, kClearConfirmation = 0xA1, kConfirmation = 0xAA, kRises = 8;
  constexpr std::size_t kHead = 5;
  boot();
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  // Sends `frames` frames while the firmware waits for the chip's answer to a request, so that they must wait in the
  // firmware's queue.
  host::SecondCoprocessor& coprocessor = machine.second_coprocessor;
  u32 frames = 0;
  coprocessor.on_device_message = [&, answer = coprocessor.on_device_message](
                                      u8 opcode, host::SecondCoprocessor::Payload payload) {
    constexpr KelsundFrame kFrame{};
    for (; frames; --frames)
      coprocessor.send(kCoprocessorDevice, kKelsundFrameFetched, std::as_bytes(std::span(&kFrame, 1)));
    answer(opcode, payload);
  };
  const auto rises_after = [&](u32 count) {
    frames = count;
    host.get(kKelsund, kMark);
    machine.session.run_for(soc::kSecond);
    EXPECT_EQ(host.set(kComm, kChoose, {kKelsund, kRises, 0, 0, 0}).status, IoStatus::ok);
    return value_at<u32>(host.get(kComm, kChoose).data, kHead);
  };
  EXPECT_GE(rises_after(4), 2u);
  EXPECT_EQ(host.set(kComm, kClearConfirmation, {kKelsund, kConfirmation}).status, IoStatus::ok);
  EXPECT_EQ(rises_after(3), 0u);
}

TEST_F(StreamedKelsundTest, CountsOutOfRangeSamplesInDirectMode) {
  constexpr u32 kOutOfRange = 9;
  boot();
  ASSERT_EQ(host.set(kKelsund, kManual, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x34, {1}).status, IoStatus::ok);
  run();
  EXPECT_EQ(errors(kOutOfRange), 0u);
  machine.kelsund.level = [] { return s16{440}; };
  run();
  EXPECT_GE(errors(kOutOfRange), 16u);
}

// In direct mode (kManual), the host controls the chip itself. The end of this mode must not switch off a link that the
// host has requested to keep on.
TEST_F(StreamedKelsundTest, SecondCoprocessorStaysOnAfterDirectModeIfRequested) {
  constexpr u8 kHoldLink = 0x09;
  boot();
  ASSERT_EQ(host.set(kKelsund, kHoldLink, {1}).status, IoStatus::ok);
  for (const u8 on : {1, 0}) ASSERT_EQ(host.set(kKelsund, kManual, {on}).status, IoStatus::ok);
  EXPECT_TRUE(machine.second_coprocessor.is_up());
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_GE(sent(kEntries).size(), 4u);
  EXPECT_EQ(set_mode(kOff), IoStatus::ok);
  run();
  EXPECT_EQ(host.set(kKelsund, kHoldLink, {0}).status, IoStatus::ok);
  EXPECT_FALSE(machine.second_coprocessor.is_up());
}

// In direct mode, the host stops the chip's stream without the firmware. The chip then sends no last frame, by which
// the firmware usually recognises the end of a stream.
TEST_F(StreamedKelsundTest, StreamsAgainAfterDirectMode) {
  constexpr u8 kRuns = 0x32, kStreams = 0x34;
  boot();
  expect_stream_after_host(kEntries, [&] {
    EXPECT_EQ(host.set(kKelsund, kRuns, {0}).status, IoStatus::ok);
    run();
    EXPECT_EQ(host.set(kKelsund, kStreams, {0}).status, IoStatus::ok);
  });
}

// In direct mode, the host can write other values to the chip than the firmware uses for its stream.
TEST_F(StreamedKelsundTest, StreamsWithTheUsualSettingsAfterDirectMode) {
  constexpr u8 kWriteRegisters = 0x40, kRateRegister = 0x03, kChannel = 0x35, kChannelRegister = 0x0C;
  boot();
  ASSERT_EQ(host.set(kKelsund, kManual, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, kWriteRegisters, {kRateRegister, 1, 0, 0x81, 0x87}).status, IoStatus::ok);
  const u16 channel = machine.kelsund.get(0, kChannelRegister);
  EXPECT_EQ(host.set(kKelsund, kChannel, {0, 1, 1}).status, IoStatus::ok);
  EXPECT_NE(machine.kelsund.get(0, kChannelRegister), channel);
  ASSERT_EQ(host.set(kKelsund, kManual, {0}).status, IoStatus::ok);
  EXPECT_EQ(machine.kelsund.get(0, kChannelRegister), channel);
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  sent(kEntries);
  machine.session.run_for(soc::kSecond);
  EXPECT_NEAR(sent(kEntries).size(), 32, 2);
}

TEST(Wx76Kelsund, HostCanSetAControlLine) {
  host::SensingMachine machine("sensefw_wx76");
  machine.session.boot();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.host.devices.contains(kKelsund); }));
  EXPECT_EQ(machine.host.set(kKelsund, 0x4A, {0, 1, 1}).status, IoStatus::ok);
  EXPECT_TRUE(machine.pins.level(113));
}

// When the stream ends, the firmware sets the chip's control line C to low before it delivers the last samples. These
// were measured while the line was high, so they must not have the flag kWithoutLineC.
TEST(Wx76Kelsund, SamplesContainTheControlLineLevelDuringTheirMeasurement) {
  constexpr u32 kWithoutLineC = 0x40;
  KelsundFixture watch("sensefw_wx76");
  watch.machine.session.boot();
  ASSERT_TRUE(watch.machine.session.run_until([&] { return watch.host.devices.contains(kKelsund); }));
  EXPECT_EQ(watch.host.trigger(kKelsund), IoStatus::ok);
  watch.run();
  ASSERT_EQ(watch.set_mode(KelsundFixture::kStream), IoStatus::ok);
  watch.run();
  ASSERT_EQ(watch.set_mode(KelsundFixture::kOff), IoStatus::ok);
  watch.run();
  const auto reports = watch.sent(kEntries);
  ASSERT_GE(reports.size(), 2u);
  for (u32 i = 0; i < reports.size(); ++i)
    for (u32 entry = 0; entry < reports[i][4]; ++entry)
      EXPECT_FALSE(value_at<u32>(reports[i], kFlags + entry * kEntrySize) & kWithoutLineC) << i;
}
}  // namespace
