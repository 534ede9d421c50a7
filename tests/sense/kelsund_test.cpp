// needs: images/sensefw_wx72
// Tests the first generation's kelsund chip: it streams samples to the host and recovers from failures.
#include "tests/sense/kelsund.h"

namespace {
using Bytes = host::SensingHost::Bytes;
using host::value_at;
constexpr u8 kState = 0x52, kEntries = 0x42, kRaw = 0x34;

struct KelsundTest : testing::Test, KelsundFixture {
  KelsundTest() : KelsundFixture("sensefw_wx72") {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kKelsund); });
    EXPECT_EQ(host.trigger(kKelsund), IoStatus::ok);
    machine.session.run_until(
        [&] { return !host.reports.empty() && host.get(kKelsund, kState).data[0] == 0; });
    host.reports.clear();
  }
};
constexpr std::size_t kSequence = 31, kFlags = 31 + 4, kDetail = 31 + 8, kEntrySize = 28;

TEST_F(KelsundTest, UnsupportedGetRequestsReturnZeroedData) {
  using Answer = host::SensingHost::Answer;
  EXPECT_EQ(host.get(kKelsund, 0x01), (Answer{IoStatus::unsupported, {0, 0}}));
  EXPECT_EQ(host.get(kKelsund, 0x04), (Answer{IoStatus::unsupported, {0}}));
}

TEST_F(KelsundTest, StreamsUntilItIsStopped) {
  EXPECT_EQ(host.devices[kKelsund].properties.size(), 2u);
  EXPECT_EQ(set_mode(1), IoStatus::unsupported);
  EXPECT_EQ(host.set(kKelsund, 0x24, {2, 0, 0}).status, IoStatus::ok);
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  EXPECT_EQ(set_mode(kSingle), IoStatus::unsupported) << "it is starting";
  run();
  EXPECT_EQ(set_mode(kOff), IoStatus::ok);
  run();
  const auto reports = sent(kEntries);
  ASSERT_GE(reports.size(), 5u);
  for (u32 i = 0; i < reports.size(); ++i) {
    EXPECT_EQ(reports[i].size(), 479u);
    EXPECT_EQ(value_at<u16>(reports[i], 1), i);
    EXPECT_EQ(reports[i][4], 16);
    if (i) {
      EXPECT_EQ(value_at<u64>(reports[i], 9) - value_at<u64>(reports[i - 1], 9), 750'000u)
          << "a second has 32 reports";
    }
  }
  EXPECT_EQ(value_at<u32>(reports[0], kFlags) & 0x18, 0x8u) << "the first entry";
  EXPECT_EQ(value_at<u32>(reports.back(), kFlags + 15 * kEntrySize) & 0x18, 0x10u) << "the last one";
  EXPECT_EQ(value_at<u32>(reports[0], kDetail), 2u);
  EXPECT_EQ(value_at<u32>(reports[0], kDetail + kEntrySize), 2u);
  EXPECT_EQ(value_at<u32>(reports[0], kDetail + 2 * kEntrySize), 0u);
  run();
  EXPECT_TRUE(sent(kEntries).empty());
  EXPECT_EQ(host.get(kKelsund, kMode).data, Bytes{kOff});
}

// The chips share their power pin, so this one is also starting when the host has just started the optical device.
TEST(KelsundStart, StreamsAtOnceAfterTheStartOfBothDevices) {
  KelsundFixture watch("sensefw_wx72");
  host::SensingHost& host = watch.machine.host;
  watch.machine.session.boot();
  watch.machine.session.run_until(
      [&] { return host.devices.contains(kKelsund) && host.devices.contains(kOptical); });
  watch.run();
  EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
  watch.machine.session.run_for(850 * soc::kMicrosecond);
  EXPECT_EQ(host.trigger(kKelsund), IoStatus::ok);
  watch.run();
  ASSERT_EQ(watch.set_mode(KelsundFixture::kStream), IoStatus::ok);
  watch.run();
  EXPECT_GE(watch.sent(kEntries).size(), 5u);
}

TEST_F(KelsundTest, MeasuresAtTheRateThatTheHostHasSet) {
  constexpr u8 kRate = 0x0C, kSlow = 26;  // 26: code for a period of 0x857 / 32768 s
  EXPECT_EQ(host.set(kKelsund, kRate, {32}).status, IoStatus::bad_argument);
  EXPECT_EQ(host.set(kKelsund, kRate, {kSlow}).status, IoStatus::ok);
  ASSERT_EQ(set_mode(kSingle), IoStatus::ok);
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_EQ(host.set(kKelsund, kRate, {kSlow}).status, IoStatus::not_permitted);
  const auto reports = sent(kEntries);
  ASSERT_EQ(reports.size(), 1u) << "of 16 measurements";
  EXPECT_EQ(value_at<u32>(reports[0], kFlags) & 0x6000, 0x6000u);
}

// A restart of the chip during the host's direct control resets its registers. The host can also change them itself.
TEST_F(KelsundTest, KeepsSourceAndRateAfterDirectControl) {
  constexpr u8 kSource = 0x0B, kRate = 0x0C, kDirect = 0x30, kWriteRegisters = 0x50, kMeasurement = 0x56;
  constexpr u8 kSourceRegister = 0x1F, kShiftRegister = 0x21;
  const auto settings = [&] {
    return std::pair(machine.auxiliary_front_end.get(0, kSourceRegister),
                     machine.auxiliary_front_end.get(0, kShiftRegister));
  };
  // The device reports these values from the start, but the registers only contain them after the host has set them.
  for (const u8 request : {kSource, kRate})
    EXPECT_EQ(host.set(kKelsund, request, host.get(kKelsund, request).data).status, IoStatus::ok);
  const auto selected = settings();
  const std::function<void()> kChanges[] = {
      [&] {
        machine.auxiliary_front_end.set_power(false);
        machine.auxiliary_front_end.set_power(true);
      },
      [&] {
        EXPECT_EQ(host.set(kKelsund, kMeasurement, {2, 7, 5, 3}).status, IoStatus::ok);
      },
      [&] {
        EXPECT_EQ(host.set(kKelsund, kWriteRegisters, {0, kShiftRegister, 1, 0, 0, 0}).status, IoStatus::ok);
      }};
  for (const auto& change : kChanges) {
    SCOPED_TRACE(&change - kChanges);
    EXPECT_EQ(host.set(kKelsund, kDirect, {1}).status, IoStatus::ok);
    change();
    run();
    EXPECT_NE(settings(), selected);
    EXPECT_EQ(host.set(kKelsund, kDirect, {0}).status, IoStatus::ok);
    EXPECT_EQ(settings(), selected);
  }
}

// The host may never have selected a source and a rate. The chip then measures with its initial settings.
TEST_F(KelsundTest, RestoresInitialSettingsAfterDirectControl) {
  constexpr u8 kDirect = 0x30, kRange = 0x53, kMeasurement = 0x56;
  const auto settings = [&] {
    std::array<u16, 64> all;
    for (u32 address = 0; address < all.size(); ++address)
      all[address] = machine.auxiliary_front_end.get(0, address);
    return all;
  };
  const auto usual = settings();
  EXPECT_EQ(host.set(kKelsund, kDirect, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, kRange, {6}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, kMeasurement, {2, 7, 5, 3}).status, IoStatus::ok);
  EXPECT_NE(settings(), usual);
  EXPECT_EQ(host.set(kKelsund, kDirect, {0}).status, IoStatus::ok);
  EXPECT_EQ(settings(), usual);
}

// The chip's next frame after the stop contains no samples. The mode must end nevertheless, and the samples from before
// the stop must reach the host before those of the next stream.
TEST_F(KelsundTest, StopsEvenIfTheChipSendsNoMoreSamples) {
  ASSERT_EQ(set_mode(kSingle), IoStatus::ok);
  run();
  machine.auxiliary_front_end.empty_frames = 1;
  EXPECT_EQ(set_mode(kOff), IoStatus::ok);
  run();
  machine.auxiliary_front_end.empty_frames = 0;
  EXPECT_EQ(host.get(kKelsund, kMode).data, Bytes{kOff});
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  const auto reports = sent(kEntries);
  ASSERT_GE(reports.size(), 4u);
  EXPECT_EQ(reports[0][4], 16);
  EXPECT_LT(reports[1][4], 16) << "the rest of them";
  EXPECT_EQ(value_at<u32>(reports[2], kFlags) & 0x18, 0x8u) << "the stream's first entry";
  EXPECT_EQ(value_at<u16>(reports[2], kSequence), 0) << "each stream numbers its entries from zero";
}

TEST_F(KelsundTest, ResumesStreamingAfterAFault) {
  constexpr u16 kTolerated = 1 << 1;
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  // The firmware ignores the first fault, but not those that follow.
  machine.auxiliary_front_end.faults = kTolerated;
  run();
  expect_recovery(machine.auxiliary_front_end, kTolerated, 3, kEntries);
}

TEST_F(KelsundTest, ResumesStreamingAfterAnEmptyFrame) {
  constexpr u32 kResets = 13;
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  const u32 before = errors(kResets);
  machine.auxiliary_front_end.empty_frames = 1;
  run();
  EXPECT_EQ(errors(kResets), before + 1);
  sent(kEntries);
  run();
  EXPECT_GE(sent(kEntries).size(), 5u) << "it streams again";
}

TEST_F(KelsundTest, HostCanAccessChipRegistersAndCoefficients) {
  EXPECT_EQ(host.set(kKelsund, 0x50, {0, 0x1C, 1, 0, 5, 0}).status, IoStatus::not_permitted);
  EXPECT_EQ(host.set(kKelsund, 0x30, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x50, {0, 0x1C, 2, 0, 5, 0, 6, 0}).status, IoStatus::ok);
  for (const u8 address : {0x1C, 0x1D})
    EXPECT_EQ(host.set(kKelsund, 0x51, {0, address, 1, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kKelsund, 0x51).data, (Bytes{5, 0, 6, 0})) << "one read behind the other";
  EXPECT_EQ(host.get(kKelsund, 0x51).data, Bytes()) << "they are taken";
  EXPECT_EQ(host.set(kKelsund, 0x51, {0, 0x1C, 1, 0}).status, IoStatus::ok);
  for (const u8 on : {0, 1}) EXPECT_EQ(host.set(kKelsund, 0x30, {on}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kKelsund, 0x51).data, Bytes()) << "the values were for an earlier host";
  EXPECT_EQ(host.set(kKelsund, 0x53, {3}).status, IoStatus::bad_argument);
  EXPECT_EQ(host.set(kKelsund, 0x53, {6}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kKelsund, 0x53).data, Bytes{6});
  Bytes coefficients(512);
  for (u32 i = 0; i < coefficients.size(); ++i) coefficients[i] = static_cast<u8>(i * 7);
  EXPECT_EQ(host.set(kKelsund, 0x5C, coefficients).status, IoStatus::ok);
  EXPECT_EQ(host.get(kKelsund, 0x5C).data, coefficients);
  EXPECT_EQ(host.set(kKelsund, 0x3C, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x52, {1}).status, IoStatus::ok);
  run();
  const auto raw = sent(kRaw);
  ASSERT_GE(raw.size(), 5u);
  EXPECT_EQ(raw[0].size(), 252u);
  EXPECT_TRUE(sent(kEntries).empty());
}

TEST_F(KelsundTest, StreamsAgainAfterDirectHostAccess) {
  constexpr u8 kMeasures = 0x52;
  expect_stream_after_host(kEntries, [&] {
    EXPECT_EQ(host.set(kKelsund, kMeasures, {0}).status, IoStatus::ok);
    run();
  });
}
}  // namespace
