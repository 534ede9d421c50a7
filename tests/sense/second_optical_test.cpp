// needs: images/sensefw_wx74
// The second generation's optical core: algorithms get what they ask for from the front end.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/sense/machine.h"
#include "sense/optical/frame.h"

namespace {
using Bytes = host::SensingHost::Bytes;
constexpr u32 kContainerHead = 15;

struct Frame {
  FrameSection head;
  std::vector<OpticalSample> samples;
};

struct SecondOpticalTest : testing::Test {
  SecondOpticalTest() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
    EXPECT_EQ(host.set(kComm, 0x92, {1}).status, IoStatus::ok) << "nothing waits";
    EXPECT_EQ(host.set(kOptical, 0x05, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok) << "all frames";
  }
  void choose(u8 mode) { EXPECT_EQ(host.set(kTelurix, 0x00, {mode}).status, IoStatus::ok) << int{mode}; }
  std::vector<Frame> frames() const {
    std::vector<Frame> frames;
    for (const host::SensingReport& report : host.reports) {
      if (report.interface != kOptical || report.bytes[0] < 0x50 || report.bytes[0] > 0x58) continue;
      Reader reader(std::as_bytes(std::span(report.bytes)).subspan(kContainerHead));
      Frame& frame = frames.emplace_back(reader.read<FrameSection>());
      for (u32 i = 0; i < frame.head.count; ++i) frame.samples.push_back(reader.read<OpticalSample>());
    }
    return frames;
  }

  host::SensingMachine machine{"sensefw_wx74"};
  host::SensingHost& host = machine.host;
};

// Each mode has its lamps, a bit for each, and its rate. Gain control finds the light that its photodiodes bear; the first
// lamp of the fast ones is there for comparison only.
TEST_F(SecondOpticalTest, MeasuresWhatAnAlgorithmAsksForWithTheLightThatItBears) {
  constexpr double kRange = 6'574'794;
  constexpr u8 kContinuous = 1, kGainControlOnly = 5, kBeats = 6, kBandPass = 7, kSpot = 13;
  const struct {
    u8 mode;
    u16 rate;
    std::vector<u16> lamps;
  } kCases[] = {{kGainControlOnly, 256, {1 << 2, 1 << 4, 1 << 6}},
                {kBeats, 256, {1 << 2, 1 << 4, 1 << 5, 1 << 6, 1 << 7}},
                {kBandPass, 256, {1 << 2, 1 << 4, 1 << 6}},
                {kContinuous, 8, {1 << 2}},
                {kSpot, 256, {1 << 2, 1 << 4, 1 << 7}}};
  for (const auto& [mode, rate, lamps] : kCases) {
    SCOPED_TRACE(int{mode});
    choose(mode);
    machine.session.run_for(2 * soc::kSecond);
    EXPECT_EQ(host.get(kTelurix, 0x00).data, Bytes{mode});
    const auto all = frames();
    host.reports.clear();
    ASSERT_GT(all.size(), rate);
    const Frame& last = all.back();
    EXPECT_EQ(last.head.time - all[all.size() - 2].head.time, 32768u / rate);
    ASSERT_EQ(last.samples.size(), 2 * lamps.size()) << "both halves see each lamp";
    for (std::size_t i = 0; i < last.samples.size(); ++i) {
      const OpticalSample& sample = last.samples[i];
      EXPECT_EQ(sample.light, lamps[i / 2]);
      EXPECT_EQ(sample.photodiodes, 1 << i % 2);
      EXPECT_EQ(sample.rate, rate);
      const double light = sample.value - sample.second_value;
      if (i >= 2 || lamps.size() == 1) EXPECT_TRUE(light > 0.5 * kRange && light < 0.75 * kRange) << light;
    }
  }
  choose(0);
  machine.session.run_for(100 * soc::kMillisecond);
  const std::size_t count = host.reports.size();
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(host.reports.size(), count) << "it rests";
}
}  // namespace
