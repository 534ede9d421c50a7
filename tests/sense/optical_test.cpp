// needs: images/sensefw_wx72
// The optical core: what algorithms ask for is measured, with the right light, and frames reach the host.
#include <gtest/gtest.h>

#include <algorithm>

#include "common/reader.h"
#include "host/sense/machine.h"
#include "sense/optical/frame.h"

namespace {
using Bytes = host::SensingHost::Bytes;

constexpr u8 kFastGainControl = 5;  // a mode of the heart-rate device
constexpr u32 kContainerHead = 15;

struct Frame {
  FrameSection head;
  std::vector<OpticalSample> samples;
};

struct OpticalTest : testing::Test {
  OpticalTest() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
    EXPECT_EQ(host.set(kComm, 0x92, {1}).status, IoStatus::ok) << "nothing waits";
    EXPECT_EQ(host.set(kOptical, 0x05, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok) << "all frames";
  }
  void choose(u8 mode) { EXPECT_EQ(host.set(kTelurix, 0x00, {mode}).status, IoStatus::ok) << int{mode}; }

  static bool is_frame(const host::SensingReport& report) {
    return report.interface == kOptical && report.bytes[0] >= 0x50 && report.bytes[0] <= 0x58;
  }
  Bytes last_frame() const {
    return std::ranges::find_if(host.reports.rbegin(), host.reports.rend(), is_frame)->bytes;
  }
  static std::size_t position_of_key_count(const Bytes& frame) {
    std::size_t at = kContainerHead;
    for (FrameSection head;; at += sizeof head + head.length) {
      std::memcpy(&head, &frame.at(at), sizeof head);
      if (head.kind == kKeySection) return at + sizeof head + offsetof(decltype(OpticalFrame::keys), count);
    }
  }
  std::vector<Frame> frames() const {
    std::vector<Frame> frames;
    for (const host::SensingReport& report : host.reports) {
      if (!is_frame(report)) continue;
      Reader reader(std::as_bytes(std::span(report.bytes)).subspan(kContainerHead));
      Frame& frame = frames.emplace_back(reader.read<FrameSection>());
      for (u32 i = 0; i < frame.head.count; ++i) frame.samples.push_back(reader.read<OpticalSample>());
    }
    return frames;
  }

  host::SensingMachine machine{"sensefw_wx72"};
  host::SensingHost& host = machine.host;
};

TEST_F(OpticalTest, ReportsWhatEachPhotodiodeSeesOfThePulse) {
  constexpr u8 kBandPass = 7, kFeature = 0x47;
  constexpr std::size_t kAmplitude = 4 + 40;
  choose(kBandPass);
  machine.session.run_for(30 * soc::kSecond);
  u32 count = 0;
  for (const host::SensingReport& report : host.reports) {
    if (report.interface != kOptical || report.bytes[0] != kFeature) continue;
    ++count;
    s32 amplitude;
    std::memcpy(&amplitude, &report.bytes.at(kAmplitude), sizeof amplitude);
    EXPECT_GT(std::abs(amplitude), 10'000);
  }
  EXPECT_GE(count, 8u) << "four photodiodes, at least twice";
}

TEST_F(OpticalTest, MeasuresWhatTheHostDescribes) {
  constexpr u8 kHostsOwn = 12;
  const auto describe = [&](u8 report, const Bytes& data, IoStatus wanted = IoStatus::ok) {
    EXPECT_EQ(host.set(kTelurix, report, data).status, wanted) << int{report};
  };
  describe(0x31, {128, 0}, IoStatus::not_permitted);
  EXPECT_EQ(host.set(kTelurix, 0x00, {kHostsOwn}).status, IoStatus::bad_argument) << "nothing is described";
  describe(0x30, {1});
  EXPECT_EQ(host.set(kTelurix, 0x00, {kHostsOwn}).status, IoStatus::not_permitted) << "while it is open";
  describe(0x31, {128, 0});
  describe(0x33, {2});
  describe(0x36, {3});
  describe(0x34, {2, 0, 3, 0, 1, 2, 1, 1, 1});
  describe(0x34, {1, 0, 1, 3}, IoStatus::bad_argument);
  describe(0x32, {2, 0, 1});
  describe(0x37, {2, 1, 0, 2, 4});
  describe(0x39, {3, 0, 15, 1, 3, 2, 4});
  describe(0x3A, {2, 0, 1, 15, 15, 15, 1, 1, 1, 1, 1});
  describe(0x3A, {1, 1, 1, 1, 1, 3}, IoStatus::bad_argument);
  EXPECT_EQ(host.get(kTelurix, 0x34).data, (Bytes{0, 3, 0, 1, 2, 1, 1, 1}));
  describe(0x30, {0});
  choose(kHostsOwn);
  machine.session.run_for(soc::kSecond);
  const auto all = frames();
  ASSERT_GT(all.size(), 100u);
  for (std::size_t i = all.size() - 4; i < all.size(); ++i) {
    EXPECT_EQ(all[i].head.time - all[i - 1].head.time, 24'000'000u / 128);
    const auto measured = std::ranges::count(all[i].samples, kSampleValid, &OpticalSample::flags);
    EXPECT_EQ(measured + std::ranges::count(all[i - 1].samples, kSampleValid, &OpticalSample::flags),
              1 + 2 + 2)
        << "the third slot has no photodiodes";
  }
  choose(0);
  machine.session.run_for(100 * soc::kMillisecond);
  describe(0x30, {1});
}

TEST_F(OpticalTest, MeasuresWhatAnAlgorithmAsksForWithTheLightThatItBears) {
  choose(kFastGainControl);
  machine.session.run_for(2 * soc::kSecond);
  const auto all = frames();
  ASSERT_GT(all.size(), 500u);
  for (std::size_t i = 1; i < all.size(); ++i) {
    ASSERT_EQ(all[i].head.number, all[i - 1].head.number + 1);
    ASSERT_EQ(all[i].head.time - all[i - 1].head.time, 24'000'000u / 256);
  }
  for (const OpticalSample& sample : all.back().samples) {
    if (sample.slot == 0) continue;  // the dark one
    constexpr double kRange = 6'574'794;
    const double light = sample.second_value - sample.value;
    EXPECT_TRUE(light > 0.5 * kRange && light < 0.75 * kRange) << light;
  }
  choose(0);
  machine.session.run_for(100 * soc::kMillisecond);
  const std::size_t count = host.reports.size();
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(host.reports.size(), count) << "it rests";
}
// Whatever happens to the chip while an algorithm runs: it is started again, and goes on.
TEST_F(OpticalTest, GoesOnAfterTheChipHasFailed) {
  enum Error { kSilences = 9, kBadChecksums = 11, kUnexpectedRestarts = 13 };
  soc::FrontEndChip& chip = *machine.optical_front_end;
  const struct {
    Error error;
    std::function<void()> fail;
  } kFailures[] = {{kUnexpectedRestarts,
                    [&] {
                      chip.set_power(false);
                      chip.set_power(true);
                    }},
                   {kBadChecksums, [&] { chip.wrong_answers = 1; }},
                   {kSilences, [&] { chip.is_silent = true; }}};
  choose(kFastGainControl);
  machine.session.run_for(soc::kSecond);
  for (const auto& [error, fail] : kFailures) {
    SCOPED_TRACE(int{error});
    fail();
    machine.session.run_for(2500 * soc::kMillisecond);
    chip.is_silent = false;
    machine.session.run_for(500 * soc::kMillisecond);
    EXPECT_GE(host.get(kOptical, 0x6C).data.at(4 * error), 1);
    host.reports.clear();
    machine.session.run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(frames().size()), 256, 5);
  }
}
// The host has an algorithm tested with a frame that it has got before.
TEST_F(OpticalTest, ReplaysAFrame) {
  constexpr u8 kBeats = 6, kOverride = 0x22, kReplay = 0x23, kAlgorithmFrames = 0x06;
  choose(kBeats);
  machine.session.run_for(100 * soc::kMillisecond);
  choose(0);
  machine.session.run_for(100 * soc::kMillisecond);
  ASSERT_FALSE(frames().empty());
  const Bytes frame = last_frame();
  EXPECT_EQ(host.set(kOptical, kReplay, frame).status, IoStatus::error) << "nothing is tested";
  EXPECT_EQ(host.set(kOptical, kOverride, {1, 1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kAlgorithmFrames, {4, 0, 0, 0}).status, IoStatus::ok);
  host.reports.clear();
  EXPECT_EQ(host.set(kOptical, kReplay, frame).status, IoStatus::ok);
  machine.session.run_for(10 * soc::kMillisecond);
  const auto replayed = frames();
  ASSERT_FALSE(replayed.empty());
  EXPECT_TRUE(replayed[0].samples[0].status & kFrameIsReplayed);
  EXPECT_EQ(host.set(kOptical, kReplay, Bytes(frame.begin(), frame.begin() + 100)).status,
            IoStatus::bad_argument);
  Bytes endless = frame;
  endless[position_of_key_count(frame)] = 255;
  EXPECT_EQ(host.set(kOptical, kReplay, endless).status, IoStatus::bad_argument);
  EXPECT_EQ(host.set(kOptical, kOverride, {0, 0}).status, IoStatus::ok);
}
// Nobody has to wait for the chip before he chooses what it is for.
TEST(OpticalStart, BeginsWithTheModeThatWasChosenBefore) {
  host::SensingMachine machine("sensefw_wx72");
  host::SensingHost& host = machine.host;
  machine.session.boot();
  machine.session.run_until([&] { return host.devices.contains(kOptical); });
  EXPECT_EQ(host.set(kTelurix, 0x00, {kFastGainControl}).status, IoStatus::ok);
  EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  constexpr u8 kMeasuring = 0x32;
  EXPECT_EQ(host.get(kOptical, kMeasuring).data, Bytes{1});
}
}  // namespace
