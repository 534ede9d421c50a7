// needs: images/sensefw_wx72 images/sensefw_wx74
// The optical software measures the lights that algorithms request, with suitable brightness, and sends the frames to
// the host.
#include "tests/sense/optical.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <set>

#include "sense/heart_rate/protocol.h"

namespace {
using Bytes = host::SensingHost::Bytes;

constexpr u8 kContinuous = 1, kFastGainControl = 5, kBeats = 6, kBandPass = 7, kSpot = 13;
constexpr u8 kBandPassClient = 1;  // of gain control

// A mode's expected measurements, which differ between the generations.
struct Measured {
  u8 mode;
  u16 rate;
  std::vector<u16> lights;  // mask of the LED in each measurement, in the order of the samples
  u32 settled_from;         // index of the first sample that is measured with the LEDs on
};
struct Generation {
  const char* image;
  u32 units_per_second;
  std::vector<Measured> modes;
};
void PrintTo(const Generation& generation, std::ostream* out) { *out << generation.image; }

const Generation kGenerations[] = {
    {"sensefw_wx72", 24'000'000, {{kFastGainControl, 256, {}, 4}}},
    {"sensefw_wx74",
     32768,
     {{kFastGainControl, 256, {1 << 2, 1 << 4, 1 << 6}, 2},
      {kBeats, 256, {1 << 2, 1 << 4, 1 << 5, 1 << 6, 1 << 7}, 2},
      {kBandPass, 256, {1 << 2, 1 << 4, 1 << 6}, 2},
      {kContinuous, 8, {1 << 2}, 0},
      {kSpot, 256, {1 << 2, 1 << 4, 1 << 7}, 2}}},
};

struct Section {
  FrameSection head;
  std::size_t records;  // offset of the first record
};
Section find_section(const Bytes& frame, std::initializer_list<u8> kinds) {
  std::size_t at = OpticalWatch::kContainerHead;
  for (FrameSection head;; at += sizeof head + head.length) {
    head = host::value_at<FrameSection>(frame, at);
    if (std::ranges::count(kinds, head.kind)) return {head, at + sizeof head};
  }
}
std::size_t position_of_key_count(const Bytes& frame) {
  return find_section(frame, {kFirstGenerationSampleCodeSection, kSecondGenerationSampleCodeSection})
             .records +
         offsetof(decltype(OpticalFrame::sample_codes), count);
}

struct OpticalTest : testing::TestWithParam<Generation>, OpticalWatch {
  OpticalTest() : OpticalWatch(GetParam().image) {
    start();
    request_all_frames();
  }
  // Measures single beats for a moment, and returns the last frame that the host received for one of the algorithms.
  Bytes frame_of_algorithm() {
    constexpr u8 kAllFrames = 0x05, kAlgorithmFrames = 0x06, kEnables = 0x21;
    EXPECT_EQ(host.set(kOptical, kAllFrames, {0, 0, 0, 0}).status, IoStatus::ok);
    EXPECT_EQ(host.set(kOptical, kAlgorithmFrames, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok);
    EXPECT_EQ(host.set(kOptical, kEnables, {1}).status, IoStatus::ok);
    choose(kBeats);
    run_for(500 * soc::kMillisecond);
    const auto last = std::ranges::find_if(host.reports.rbegin(), host.reports.rend(), is_frame);
    return last == host.reports.rend() ? Bytes() : last->bytes;
  }
  // Starts or ends a gain test, in which the LEDs have a fixed current.
  void test_gain(u8 on, u8 client, u8 current) {
    constexpr u8 kGainTest = 0x28, kGain = 6;
    const Bytes request{on, client, 0, 1, kGain, kGain, kGain, current, current, current};
    EXPECT_EQ(host.set(kOptical, kGainTest, request).status, IoStatus::ok);
    run_for(500 * soc::kMillisecond);
  }
  double light_of(const OpticalSample& sample) const {
    const double difference = sample.value - sample.second_value;
    return GetParam().units_per_second == 32768 ? difference : -difference;
  }
};
INSTANTIATE_TEST_SUITE_P(, OpticalTest, testing::ValuesIn(kGenerations),
                         [](const auto& info) { return std::string(info.param.image); });

TEST_P(OpticalTest, GainTestUsesTheLedCurrentsFromTheHost) {
  constexpr u8 kContinuousClient = 0, kCurrent = 50;
  const auto test = [&](u8 on, u8 client) {
    test_gain(on, client, kCurrent);
    std::set<u16> currents;
    const Frame last = frames().back();
    for (const OpticalSample& sample : last.samples)
      if (sample.current) currents.insert(sample.current);
    return currents;
  };
  choose(kBandPass);
  run_for(100 * soc::kMillisecond);  // the test begins while gain control is still adjusting the LEDs
  EXPECT_EQ(test(1, kBandPassClient), std::set<u16>{kCurrent});
  EXPECT_FALSE(test(0, kBandPassClient).contains(kCurrent));
  EXPECT_EQ(test(1, kBandPassClient), std::set<u16>{kCurrent});
  EXPECT_FALSE(test(1, kContinuousClient).contains(kCurrent)) << "the new test uses other LEDs";
}

// The statistics count light samples separately for each mark, each gain and each of five ranges of the LED's current.
TEST_P(OpticalTest, StatisticsCountSamplesForEachRangeOfLedCurrents) {
  constexpr u8 kLightUse = 0x04, kConfirmation = 0xAA, kModulated = 1;
  constexpr u8 kCurrent =
      57;  // the first current of a range, which is the third for modulated light, else the fourth
  choose(kBandPass);
  test_gain(true, kBandPassClient, kCurrent);
  EXPECT_EQ(host.set(kOptical, kLightUse, {kConfirmation}).status, IoStatus::ok);
  run_for(100 * soc::kMillisecond);
  using Ranges = std::array<u32, 5>;
  const auto counted =
      host::value_at<std::array<std::array<Ranges, 8>, 8>>(host.get(kOptical, kLightUse).data, 0);
  u32 found = 0;
  for (u32 mark = 0; mark < counted.size(); ++mark)
    for (const Ranges& ranges : counted[mark])
      for (u32 range = 1; range < ranges.size(); ++range) {
        if (!ranges[range]) continue;
        EXPECT_EQ(range, mark == kModulated ? 2u : 3u) << "mark " << mark;
        ++found;
      }
  EXPECT_GT(found, 0u);
}

TEST_P(OpticalTest, AdjustsLedBrightnessToTheSensorsMeasuringRange) {
  constexpr double kRange = 6'574'794;
  // `selections` contains the bit masks of the LED and of the photodiode. In the first generation, the LED comes
  // second, and its mask begins at bit 2.
  constexpr u16 kFirstLight = 1 << 2;
  for (const auto& [wanted, rate, lights, settled_from] : GetParam().modes) {
    SCOPED_TRACE(int{wanted});
    host.reports.clear();
    choose(wanted);
    run_for(2 * soc::kSecond);
    EXPECT_EQ(mode(), wanted);
    const auto all = frames();
    ASSERT_GT(all.size(), 1.8 * rate);
    for (std::size_t i = all.size() - rate; i < all.size(); ++i) {
      ASSERT_EQ(all[i].head.number, all[i - 1].head.number + 1);
      ASSERT_EQ(all[i].head.time - all[i - 1].head.time, GetParam().units_per_second / rate);
    }
    const auto& samples = all.back().samples;
    ASSERT_TRUE(lights.empty() || samples.size() == 2 * lights.size()) << "both halves see each light";
    for (std::size_t i = 0; i < samples.size(); ++i) {
      EXPECT_EQ(samples[i].rate, rate);
      const auto [first, second] = samples[i].selections;
      EXPECT_TRUE(lights.empty() ? second >= kFirstLight : first == lights[i / 2]) << i;
      const double light = light_of(samples[i]);
      if (i < settled_from)
        EXPECT_NEAR(light, 0, 0.001 * kRange) << i << ": this one is measured without our light";
      else
        EXPECT_TRUE(light > 0.05 * kRange && light < 0.5 * kRange) << i << ": " << light;
    }
  }
  choose(0);
  run_for(100 * soc::kMillisecond);
  const std::size_t count = host.reports.size();
  run_for(soc::kSecond);
  EXPECT_EQ(host.reports.size(), count) << "it rests";
}

// Until a mode change is complete, the firmware refuses further ones. If it accepted a change back to the mode that is
// still running, nothing would cancel the pending change.
TEST_P(OpticalTest, RefusesModeChangesWhileOneIsPending) {
  for (const CommInterface device : {kTelurix, kFerrane}) {
    SCOPED_TRACE(int{device});
    const u8 measures = device == kTelurix ? kBeats : 1;
    const auto wish = [&](u8 mode) { return host.set(device, 0x00, {mode}).status; };
    EXPECT_EQ(wish(measures), IoStatus::ok);
    run_for(200 * soc::kMillisecond);
    EXPECT_EQ(wish(0), IoStatus::ok);
    EXPECT_EQ(wish(measures), IoStatus::not_ready);
    run_for(200 * soc::kMillisecond);
    EXPECT_EQ(host.get(device, 0x00).data.at(0), 0);
  }
}

// The host recognises the last frame of a heart-rate mode by the flag kFrameEndsHeartRateMode.
TEST_P(OpticalTest, MarksTheLastFrameOfAMode) {
  choose(kBandPass);
  run_for(300 * soc::kMillisecond);
  choose(0);
  run_for(100 * soc::kMillisecond);
  const auto all = frames();
  ASSERT_GT(all.size(), 1u);
  for (const Frame& frame : all)
    EXPECT_EQ((frame.samples[0].status & kFrameEndsHeartRateMode) != 0, &frame == &all.back())
        << frame.head.number;
}

// While an algorithm needs motion samples, frames wait for these. The waiting must end when the host selects a mode
// that needs none.
TEST_P(OpticalTest, SendsFramesImmediatelyWhenNoAlgorithmNeedsMotion) {
  constexpr u8 kSlowGainControl = 8;
  choose(kBandPass);
  run_for(300 * soc::kMillisecond);
  choose(kSlowGainControl);
  run_for(200 * soc::kMillisecond);
  host.reports.clear();
  run_for(500 * soc::kMillisecond);
  EXPECT_NEAR(static_cast<double>(frames().size()), 32, 2);

  constexpr std::size_t kSendingTime = 6;
  const auto frame = std::ranges::find_if(host.reports, is_frame);
  ASSERT_NE(frame, host.reports.end());
  const u64 measured_at = find_section(frame->bytes, {kSampleSection}).head.time,
            sent_at = host::value_at<u64>(frame->bytes, kSendingTime);
  EXPECT_LT(sent_at - measured_at, GetParam().units_per_second / 100) << "both times have the same unit";
}

// Each algorithm counts its own frames from the beginning of its mode.
TEST_P(OpticalTest, SectionsOfAnAlgorithmsFrameHaveTheSameNumber) {
  choose(kBandPass);
  run_for(500 * soc::kMillisecond);
  const Bytes frame = frame_of_algorithm();
  const u32 number = find_section(frame, {kSampleSection}).head.number;
  for (const u8 kind : {kMotionSection, kFrameContextSection})
    EXPECT_EQ(find_section(frame, {kind}).head.number, number) << int{kind};
}

TEST_P(OpticalTest, SamplesOfAnAlgorithmsFrameHaveTheSameStatus) {
  frame_of_algorithm();
  const auto samples = frames().back().samples;
  EXPECT_TRUE(samples[0].status & kFrameHasMotion);
  for (const OpticalSample& sample : samples) EXPECT_EQ(sample.status, samples[0].status);
}

// The number in the context section counts the frames of all devices together.
TEST_P(OpticalTest, CountsFramesFromZeroAgainWhenAllDevicesHaveRested) {
  for (const u8 mode : {kBeats, u8{0}, kBandPass}) {
    host.reports.clear();
    choose(mode);
    run_for(200 * soc::kMillisecond);
  }
  const auto first = std::ranges::find_if(host.reports, is_frame);
  ASSERT_NE(first, host.reports.end());
  EXPECT_TRUE(frames()[0].samples[0].status & kFrameStartsHeartRateMode);
  EXPECT_EQ(find_section(first->bytes, {kFrameContextSection}).head.number, 0u);
}

// The heart-rate mode ends in the same frame in which the detection of skin contact begins.
TEST_P(OpticalTest, CountsFramesFromZeroAgainWhenOneDeviceReplacesAnother) {
  choose(kFastGainControl);
  run_for(200 * soc::kMillisecond);
  host.reports.clear();
  EXPECT_EQ(host.set(kFerrane, 0x00, {1}).status, IoStatus::ok);
  choose(0);
  run_for(200 * soc::kMillisecond);
  const auto begins = [](const host::SensingReport& report) {
    if (!is_frame(report)) return false;
    const std::size_t first_sample = find_section(report.bytes, {kSampleSection}).records;
    return (host::value_at<OpticalSample>(report.bytes, first_sample).status & kFrameStartsFerraneMode) != 0;
  };
  const auto first = std::ranges::find_if(host.reports, begins);
  ASSERT_NE(first, host.reports.end());
  EXPECT_EQ(find_section(first->bytes, {kFrameContextSection}).head.number, 0u);
}

// The host may set its time again to correct it.
TEST_P(OpticalTest, FrameTimestampsUseTheLatestTimeFromTheHost) {
  constexpr u8 kHostTime = 0x3F;
  choose(kBeats);
  for (const u8 hour : {1, 2}) {
    run_for(soc::kSecond);
    host.reports.clear();
    EXPECT_EQ(host.set(kOptical, kHostTime, {1, 0, 0, 0, 0, 0, hour, 0, 0}).status, IoStatus::ok);
    run_for(200 * soc::kMillisecond);
    const auto last = std::ranges::find_if(host.reports.rbegin(), host.reports.rend(), is_frame);
    ASSERT_NE(last, host.reports.rend());
    const u64 passed = find_section(last->bytes, {kMotionSection}).head.time - (u64{hour} << 40);
    EXPECT_LT(passed, GetParam().units_per_second / 2);
  }
}

// The host can read how often and how long the lights were used for each purpose, and the state of the last
// measurement.
TEST_P(OpticalTest, KeepsUsageStatistics) {
  constexpr u8 kUses = 0x03, kStatus = 0xA0, kConfirmation = 0xAA, kGainControlAt256 = 8;
  constexpr std::size_t kUse = 9, kStatusSize = 17;
  const auto use = [&](u8 number) {
    return host::value_at<std::array<u32, 2>>(host.get(kOptical, kUses).data, 1 + kUse * number + 1);
  };
  for (u32 i = 0; i < 3; ++i) {
    choose(kFastGainControl);
    run_for(500 * soc::kMillisecond);
    choose(0);
    run_for(100 * soc::kMillisecond);
  }
  const auto [entries, frames] = use(kGainControlAt256);
  EXPECT_EQ(entries, 3u);
  EXPECT_NEAR(frames, 3 * 128, 12);
  EXPECT_EQ(use(0), (std::array<u32, 2>{})) << "there was no other use between them";

  const auto status = [&](CommInterface interface) {
    const Bytes all = host.get(interface, kStatus).data;
    return Bytes(all.end() - kStatusSize, all.end());
  };
  EXPECT_EQ(status(kTelurix), status(kOptical));
  EXPECT_NE(status(kTelurix), Bytes(kStatusSize));
  EXPECT_EQ(host.set(kTelurix, kStatus, {kConfirmation}).status, IoStatus::ok);
  EXPECT_EQ(status(kTelurix), Bytes(kStatusSize));
}

// The host can override how the front end reacts to too much light. If the host also changes the normal reaction, the
// change takes effect when the host ends the override.
TEST_P(OpticalTest, HostCanOverrideTheResponseToExcessiveLight) {
  constexpr u8 kReaction = 0x00, kForcedReaction = 0x01, kCutsLights = 1, kOnlyReports = 2;
  const auto set = [&](u8 request, u8 value) {
    EXPECT_EQ(host.set(kOptical, request, {value}).status, IoStatus::ok);
    run_for(50 * soc::kMillisecond);
  };
  choose(kBeats);
  set(kForcedReaction, 1 + kOnlyReports);
  set(kReaction, kCutsLights);
  EXPECT_EQ(host.get(kOptical, kReaction).data, Bytes{kOnlyReports});
  set(kForcedReaction, 0);
  EXPECT_EQ(host.get(kOptical, kReaction).data, Bytes{kCutsLights});
}

// A forced reaction ends while no frames arrive, and the host then restores the previous usual reaction.
TEST_P(OpticalTest, RestoresTheUsualReactionToTooMuchLightWhileIdle) {
  constexpr u8 kReaction = 0x00, kForcedReaction = 0x01, kMeasures = 0, kCutsLights = 1, kOnlyReports = 2;
  const std::pair<u8, u8> kSteps[] = {{kReaction, kCutsLights},
                                      {kForcedReaction, 1 + kOnlyReports},
                                      {kForcedReaction, 0},
                                      {kReaction, kMeasures}};
  for (const auto& [request, value] : kSteps)
    EXPECT_EQ(host.set(kOptical, request, {value}).status, IoStatus::ok);
  choose(kContinuous);
  run_for(50 * soc::kMillisecond);
  EXPECT_EQ(host.get(kOptical, kReaction).data, Bytes{kMeasures});
}

// A measurement may begin or end while the host overrides the reaction to too much light. The reaction that the
// measurement requests only applies after the override.
TEST_P(OpticalTest, RequestedReactionToSaturationAppliesAfterAnOverride) {
  constexpr u8 kReaction = 0x00, kForcedReaction = 0x01, kCutsLights = 1, kOnlyReports = 2;
  constexpr u8 kSpots = 0x8E, kForcedEpisode = 0x90, kBegins = 0x92;
  const auto set = [&](CommInterface interface, u8 request, const Bytes& data) {
    EXPECT_EQ(host.set(interface, request, data).status, IoStatus::ok);
    run_for(50 * soc::kMillisecond);
  };
  const auto reaction = [&] { return host.get(kOptical, kReaction).data; };
  set(kOptical, kReaction, {kOnlyReports});
  set(kTelurix, kSpots, {1});
  choose(kContinuous);
  set(kOptical, kForcedReaction, {1 + kCutsLights});
  EXPECT_EQ(reaction(), Bytes{kCutsLights});
  set(kOptical, kForcedReaction, {0});
  EXPECT_EQ(reaction(), Bytes{kOnlyReports});

  set(kTelurix, kForcedEpisode, {1, 0});
  ASSERT_TRUE(machine.session.run_until(
      [&] {
        return std::ranges::any_of(host.reports, [](const host::SensingReport& report) {
          return report.interface == kTelurix && report.bytes[0] == kBegins;
        });
      },
      10 * soc::kSecond));
  set(kOptical, kForcedReaction, {1 + kCutsLights});
  choose(0);
  run_for(300 * soc::kMillisecond);
  EXPECT_EQ(reaction(), Bytes{kCutsLights});
  set(kOptical, kForcedReaction, {0});
  EXPECT_EQ(reaction(), Bytes{kOnlyReports});
}

// The host tests an algorithm with a frame that it received earlier.
TEST_P(OpticalTest, ReplaysAFrame) {
  constexpr u8 kOverride = 0x22, kReplay = 0x23, kAlgorithmFrames = 0x06, kEnables = 0x21;
  choose(kBeats);
  run_for(100 * soc::kMillisecond);
  choose(0);
  run_for(100 * soc::kMillisecond);
  const auto last = std::ranges::find_if(host.reports.rbegin(), host.reports.rend(), is_frame);
  ASSERT_NE(last, host.reports.rend());
  const Bytes frame = last->bytes;
  const auto replay = [&](const Bytes& bytes) { return host.set(kOptical, kReplay, bytes).status; };
  EXPECT_EQ(replay(frame), IoStatus::error) << "nothing is tested";
  EXPECT_EQ(replay(Bytes(frame.begin(), frame.end() - 1)), IoStatus::bad_argument)
      << "no frame has this size";
  EXPECT_EQ(host.set(kOptical, kOverride, {1, 1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kAlgorithmFrames, {4, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kEnables, {1, 0, 0, 0}).status, IoStatus::ok);
  host.reports.clear();
  EXPECT_EQ(replay(frame), IoStatus::ok);
  run_for(10 * soc::kMillisecond);
  const auto replayed = frames();
  ASSERT_FALSE(replayed.empty());
  EXPECT_TRUE(replayed[0].samples[0].status & kFrameIsReplayed);
  EXPECT_EQ(replay(Bytes(frame.begin(), frame.begin() + 100)), IoStatus::bad_argument);
  Bytes endless = frame;
  endless[position_of_key_count(frame)] = 255;
  EXPECT_EQ(replay(endless), IoStatus::bad_argument);
  EXPECT_EQ(host.set(kOptical, kOverride, {0, 0}).status, IoStatus::ok);
}

// Replaying a recorded second produces the algorithm's result again.
TEST_P(OpticalTest, ReplayedFramesReproduceTheAlgorithmResults) {
  constexpr u8 kOverride = 0x22, kReplay = 0x23, kBandPassAlgorithm = 5, kSecondOfPulse = 0x98;
  const auto results = [&] {
    return std::ranges::count_if(host.reports, [](const host::SensingReport& report) {
      return report.interface == kTelurix && report.bytes[0] == kSecondOfPulse;
    });
  };
  host.reports.clear();
  choose(7);
  run_for(1800 * soc::kMillisecond);
  choose(0);
  run_for(100 * soc::kMillisecond);
  const auto recorded = results();
  ASSERT_GE(recorded, 1);
  std::vector<Bytes> all;
  for (const host::SensingReport& report : host.reports)
    if (is_frame(report)) all.push_back(report.bytes);
  host.reports.clear();
  ASSERT_EQ(host.set(kOptical, kOverride, {1, kBandPassAlgorithm}).status, IoStatus::ok);
  for (const Bytes& frame : all) {
    ASSERT_EQ(host.set(kOptical, kReplay, frame).status, IoStatus::ok);
    run_for(soc::kMillisecond);
  }
  EXPECT_NEAR(static_cast<double>(results()), static_cast<double>(recorded), 1);
  EXPECT_GE(results(), 1);
  EXPECT_EQ(host.set(kOptical, kOverride, {0, 0}).status, IoStatus::ok);
}

TEST_P(OpticalTest, StatisticsContainTheTimeSpentSamplingAt256Hertz) {
  constexpr u8 kStatistics = 0x68;
  constexpr std::size_t kMillisecondsAt256 = 104;
  choose(kBandPass);
  run_for(2800 * soc::kMillisecond);
  EXPECT_EQ(host::value_at<u32>(host.get(kTelurix, kStatistics).data, kMillisecondsAt256), 2000u);
}

// In an episode, another algorithm than usual measures the heart rate for a limited time. When the host tests such an
// algorithm with recorded frames, this counts as an episode, too. It ends with the test, or when the recorded frames
// cover the duration of an episode.
TEST_P(OpticalTest, TestsWithRecordedFramesReportTheirStartAndEnd) {
  constexpr u8 kOverride = 0x22, kReplay = 0x23, kDurations = 0x92, kBegins = 0x92, kEnds = 0x93;
  constexpr u8 kTachogram = 3, kChecks[] = {6, 7, 8};
  const auto episode = [&] {
    Bytes told;
    for (const host::SensingReport& report : host.reports)
      if (report.interface == kTelurix && (report.bytes[0] == kBegins || report.bytes[0] == kEnds))
        told.push_back(report.bytes[0]);
    return told;
  };
  for (const u8 selection : {kTachogram, u8{4}, kChecks[0], kChecks[1], kChecks[2], u8{10}}) {
    host.reports.clear();
    EXPECT_EQ(host.set(kOptical, kOverride, {1, selection}).status, IoStatus::ok);
    EXPECT_EQ(episode(), Bytes{kBegins}) << int{selection};
    EXPECT_EQ(host.set(kOptical, kOverride, {0, 0}).status, IoStatus::ok);
    run_for(soc::kMillisecond);
    EXPECT_EQ(episode(), (Bytes{kBegins, kEnds})) << int{selection};
  }

  Bytes one_second(18);
  one_second[0] = one_second[2] = one_second[4] = 1;
  EXPECT_EQ(host.set(kTelurix, kDurations, one_second).status, IoStatus::ok);
  host.reports.clear();
  choose(kSpot);
  run_for(4 * soc::kSecond);
  choose(0);
  run_for(100 * soc::kMillisecond);
  std::vector<Bytes> recorded;
  for (const host::SensingReport& report : host.reports)
    if (is_frame(report)) recorded.push_back(report.bytes);
  host.reports.clear();
  ASSERT_EQ(host.set(kOptical, kOverride, {1, kChecks[0]}).status, IoStatus::ok);
  for (const Bytes& frame : recorded) {
    ASSERT_EQ(host.set(kOptical, kReplay, frame).status, IoStatus::ok);
    run_for(soc::kMillisecond);
  }
  EXPECT_EQ(episode(), (Bytes{kBegins, kEnds}));
  EXPECT_EQ(host.set(kOptical, kOverride, {0, 0}).status, IoStatus::ok);
}

// The scheduler replaces the continuous algorithm by another one. The host takes direct control of the optical chip
// either before the chip has been configured for this other algorithm, or afterwards.
TEST_P(OpticalTest, ResumesContinuousMeasurementAfterDirectHostControl) {
  constexpr u8 kSpots = 0x8E, kForce = 0x90, kBegins = 0x92, kModes = 0x43, kDirect = 0x30, kMeasures = 0x32,
               kReaction = 0x00, kOnlyReports = 2;
  constexpr u32 kVarianceArbiter = 1 << 1, kTachogram = 1 << 2;
  u32 running = 0;
  bool has_begun = false;
  host.on_report = [&](const host::SensingReport& report) {
    has_begun |= report.interface == kTelurix && report.bytes[0] == kBegins;
    if (report.interface == kOptical && report.bytes[0] == kModes)
      running = host::value_at<u32>(report.bytes, 15);
  };
  EXPECT_EQ(host.set(kTelurix, kSpots, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kReaction, {kOnlyReports}).status, IoStatus::ok);
  for (const u32 delay : {150, 200, 1000}) {
    SCOPED_TRACE(delay);
    choose(kContinuous);
    EXPECT_EQ(host.set(kTelurix, kForce, {1, 0}).status, IoStatus::ok);
    has_begun = false;
    ASSERT_TRUE(machine.session.run_until([&] { return has_begun; }, 10 * soc::kSecond));
    run_for(delay * soc::kMillisecond);
    for (const auto& [report, on] : {std::pair{kDirect, 1}, {kMeasures, 0}, {kDirect, 0}}) {
      EXPECT_EQ(host.set(kOptical, report, {static_cast<u8>(on)}).status, IoStatus::ok);
      run_for(500 * soc::kMillisecond);
    }
    EXPECT_EQ(running & (kVarianceArbiter | kTachogram), kVarianceArbiter);
    EXPECT_EQ(host.get(kOptical, kReaction).data, Bytes{kOnlyReports}) << "to too much light";
    choose(0);
    run_for(300 * soc::kMillisecond);
  }
}

// Frames wait for the wrist's acceleration. Here, the host takes direct control while the first frame of a measurement
// waits. This frame must not count as the beginning of the next measurement.
TEST_P(OpticalTest, HeartRateDoesNotIncludeTimeOfDirectHostControl) {
  constexpr u8 kDirect = 0x30, kMeasures = 0x32, kModes = 0x43;
  constexpr u64 kSeconds = 10;
  bool has_begun = false;
  std::optional<HeartRateReport> first;
  host.on_report = [&](const host::SensingReport& report) {
    has_begun |= report.interface == kTelurix && report.bytes[0] == kModes;
    if (!first) first = host::decode_report<HeartRateReport>(report, kTelurix);
  };
  choose(kContinuous);
  ASSERT_TRUE(machine.session.run_until([&] { return has_begun; }));
  for (const auto& [report, on] : {std::pair{kDirect, 1}, {kMeasures, 0}, {kDirect, 0}}) {
    EXPECT_EQ(host.set(kOptical, report, {static_cast<u8>(on)}).status, IoStatus::ok);
    run_for(kSeconds / 2 * soc::kSecond);
  }
  ASSERT_TRUE(machine.session.run_until([&] { return first.has_value(); }, 10 * soc::kSecond));
  EXPECT_LT(first->elapsed, kSeconds * GetParam().units_per_second);
}

// The end of a test stops the tested algorithm, which the current mode may need. Tests are therefore refused while a
// mode runs, and also while direct mode interrupts a mode, since the interrupted mode continues afterwards.
TEST_P(OpticalTest, RefusesTestsWithRecordedFramesDuringMeasurements) {
  constexpr u8 kOverride = 0x22, kDirect = 0x30, kMeasures = 0x32;
  const auto set = [&](u8 request, const Bytes& data) { return host.set(kOptical, request, data).status; };
  choose(kBeats);
  EXPECT_EQ(set(kOverride, {1, 1}), IoStatus::not_permitted);
  EXPECT_EQ(set(kDirect, {1}), IoStatus::ok);
  run_for(100 * soc::kMillisecond);
  EXPECT_EQ(set(kOverride, {1, 1}), IoStatus::not_permitted);
  for (const u8 request : {kMeasures, kDirect}) {
    EXPECT_EQ(set(request, {0}), IoStatus::ok);
    run_for(100 * soc::kMillisecond);
  }
  EXPECT_EQ(mode(), kBeats);
}

TEST(OpticalStart, FirstGenerationAppliesAModeRequestedBeforeTheFrontEndWasReady) {
  OpticalWatch watch("sensefw_wx72");
  watch.choose(kFastGainControl);
  watch.start();
  watch.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(watch.mode(), kFastGainControl);
}

TEST(OpticalStart, SecondGenerationRefusesModesUntilTheFrontEndIsReady) {
  OpticalWatch watch("sensefw_wx74");
  for (const CommInterface device : {kTelurix, kFerrane})
    EXPECT_EQ(watch.host.set(device, 0x00, {1}).status, IoStatus::not_ready) << device;
  watch.start();
  watch.choose(kFastGainControl);
  watch.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(watch.mode(), kFastGainControl);
}

// The description lists the reports by ascending numbers, except those for frames: these begin with the report for the
// largest frames (0x58) and end with that for the smallest ones (0x50).
TEST(OpticalStart, DescribesItsReportsInTheExpectedOrder) {
  constexpr u32 kHead = 14, kReport = 10;
  const Bytes description = OpticalWatch("sensefw_wx72").host.devices.at(kOptical).report_descriptor;
  Bytes numbers;
  for (std::size_t at = kHead; at + kReport < description.size(); at += kReport)
    numbers.push_back(description[at + 1]);
  EXPECT_EQ(numbers, (Bytes{0x32, 0x33, 0x34, 0x40, 0x41, 0x42, 0x43, 0x47, 0x48, 0x49, 0x58, 0x57,
                            0x56, 0x55, 0x54, 0x53, 0x52, 0x51, 0x50, 0x60, 0x61, 0x99, 0x9A}));
}

TEST(OpticalStart, BoardDescriptionHasDefaultsUntilTheHostSetsIt) {
  constexpr u8 kDescription = 0xF0, kProperty = 0xB3, kCalibrationGroup = 2;
  const std::pair<const char*, Bytes> kCases[] = {
      {"sensefw_wx72", {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 5, 0, 0, 0}},
      {"sensefw_wx74", {0, 0, 0, 0, 1, 0, 0xFF, 0xFF, 0xFF, 0xFF, 5, 0, 0, 0, 5, 0, 0, 0}}};
  for (const auto& [image, description] : kCases) {
    SCOPED_TRACE(image);
    OpticalWatch watch(image);
    EXPECT_EQ(watch.host.get(kOptical, kDescription).data, description);
    EXPECT_EQ(watch.host.set(kComm, kProperty, {kOptical, kCalibrationGroup, 0}).status, IoStatus::ok);
    EXPECT_EQ(watch.host.get(kComm, kProperty).data,
              (Bytes{kOptical, kCalibrationGroup, 0, 0xFF, 0xFF, 0xFF, 0xFF}));
  }
}

TEST(OpticalStart, ReportsWhichAlgorithmsASelectedMeasurementUses) {
  constexpr u8 kLight = 0x33;
  struct Case {
    const char* image;
    std::size_t masks;  // offset of `running` and `enabled` in the report
    u8 mode;
    u32 running, enabled;
  };
  // The algorithms that run while the devices ferrane and vandrel do not measure. The second generation has none for
  // vandrel.
  constexpr u32 kSkinIdle = 1 << 9, kVandrelIdle = 1 << 11;
  for (const Case& c : {Case{"sensefw_wx72", 10, kBeats, 1 << 2, 1 << 6 | kSkinIdle | kVandrelIdle},
                        {"sensefw_wx72", 10, 0, 1 << 4, 1 << 0 | kSkinIdle | kVandrelIdle},
                        {"sensefw_wx74", 9, kBeats, 1 << 2, 1 << 6 | kSkinIdle},
                        {"sensefw_wx74", 9, 0, 1 << 4, 1 << 0 | kSkinIdle}}) {
    SCOPED_TRACE(std::string(c.image) + " " + std::to_string(c.mode));
    OpticalWatch watch(c.image);
    watch.start();
    watch.choose(kBeats);
    if (!c.mode) {
      watch.run_for(100 * soc::kMillisecond);
      watch.host.reports.clear();
      watch.choose(0);
    }
    watch.run_for(100 * soc::kMillisecond);
    std::array<u32, 2> told{};
    for (const host::SensingReport& report : watch.host.reports) {
      if (report.interface != kOptical || report.bytes[0] != kLight) continue;
      told = host::value_at<std::array<u32, 2>>(report.bytes, c.masks);
    }
    EXPECT_EQ(told[0] & 0x7F, c.running);
    EXPECT_EQ(told[1], c.enabled);
  }
}

TEST(SecondOpticalTest, CountsFramesFromZeroAgainAfterIdling) {
  OpticalWatch watch("sensefw_wx74");
  watch.start();
  watch.request_all_frames();
  for (const u8 mode : {kBeats, u8{0}, kBandPass}) {
    watch.host.reports.clear();
    watch.choose(mode);
    watch.run_for(200 * soc::kMillisecond);
  }
  const auto first = std::ranges::find_if(watch.host.reports, [](const host::SensingReport& report) {
    return OpticalWatch::is_frame(report) && find_section(report.bytes, {kSampleSection}).head.number == 0;
  });
  ASSERT_NE(first, watch.host.reports.end());
  EXPECT_EQ(find_section(first->bytes, {kFrameContextSection}).head.number, 0u);
}

// The host can receive the front end's record of each frame, and a report when gain control has adjusted a measurement.
TEST(SecondOpticalTest, ReportsAdjustmentsBeforeTheRecordOfTheirFrame) {
  constexpr u8 kEnables = 0x21, kAdjusted = 0x48, kFrontEndRecord = 0x31;
  OpticalWatch watch("sensefw_wx74");
  watch.start();
  EXPECT_EQ(watch.host.set(kOptical, kEnables, {0, 0, 1}).status, IoStatus::ok);
  watch.choose(kFastGainControl);
  watch.run_for(soc::kSecond);
  u64 adjusted_at = 0;
  u32 adjustments = 0;
  for (const host::SensingReport& report : watch.host.reports) {
    if (report.bytes[0] == kAdjusted) adjusted_at = host::value_at<u64>(report.bytes, 4);
    if (report.bytes[0] == kFrontEndRecord)
      adjustments += host::value_at<u64>(report.bytes, 1) == adjusted_at;
  }
  EXPECT_GT(adjustments, 0u);
}

TEST(SecondOpticalTest, CountsFramesFromZeroAgainAfterDirectHostControl) {
  constexpr u8 kDirect = 0x30, kMeasures = 0x32;
  OpticalWatch watch("sensefw_wx74");
  watch.start();
  watch.request_all_frames();
  watch.choose(kBeats);
  watch.run_for(200 * soc::kMillisecond);
  for (const auto& [request, on] : {std::pair{kDirect, u8{1}}, {kMeasures, u8{0}}, {kDirect, u8{0}}}) {
    watch.host.reports.clear();
    EXPECT_EQ(watch.host.set(kOptical, request, {on}).status, IoStatus::ok);
    watch.run_for(200 * soc::kMillisecond);
  }
  const auto frames = watch.frames();
  const auto first = std::ranges::find_if(frames, [](const OpticalWatch::Frame& frame) {
    return (frame.samples[0].status & kFrameStartsHeartRateMode) != 0;
  });
  ASSERT_NE(first, frames.end());
  EXPECT_EQ(+first->head.number, 0u);
}

// The pin that enables the LEDs must stay low while their supply is off. The host's setting for the reaction to too
// much light also controls this pin, but must not raise it then.
TEST(SecondOpticalTest, KeepsTheLedPinLowWhileTheSupplyIsOff) {
  constexpr u8 kReaction = 0x00, kOffWhileIdle = 0x07;
  constexpr u32 kLeds = 45, kSupply = 103;
  OpticalWatch watch("sensefw_wx74");
  watch.start();
  watch.choose(kBeats);
  const auto lit_after = [&](u8 request, u8 value) {
    EXPECT_EQ(watch.host.set(kOptical, request, {value}).status, IoStatus::ok);
    watch.run_for(100 * soc::kMillisecond);
    EXPECT_EQ(watch.machine.pins.level(kLeds), watch.machine.pins.level(kSupply));
    return watch.machine.pins.level(kLeds);
  };
  EXPECT_TRUE(lit_after(kReaction, 2));
  EXPECT_FALSE(lit_after(kOffWhileIdle, 1));
  EXPECT_FALSE(lit_after(kReaction, 0));
  EXPECT_TRUE(lit_after(kOffWhileIdle, 0));
}

// The host can suspend the arbiter, so that the front end keeps its configuration, and resume it during a measurement.
TEST(SecondOpticalTest, AppliesTheNewModeOnceTheHostUnlocksTheFrontEnd) {
  constexpr u8 kChoices = 0x25, kSuspension = 1, kOff = 1, kOn = 2;
  OpticalWatch watch("sensefw_wx74");
  watch.start();
  watch.request_all_frames();
  const auto lights = [&](u8 mode, u8 suspension) {
    watch.choose(mode);
    watch.run_for(soc::kMillisecond);  // long enough for the arbiter to program an idle front end
    EXPECT_EQ(watch.host.set(kOptical, kChoices, {kSuspension, suspension}).status, IoStatus::ok);
    watch.run_for(200 * soc::kMillisecond);
    return watch.frames().back().samples.size() / 2;
  };
  EXPECT_EQ(lights(kBeats, kOn), 5u);
  EXPECT_EQ(lights(kBandPass, kOff), 3u);
}

TEST(SecondOpticalTest, DeselectsTheMeasurementSequenceWhenMeasuringStops) {
  constexpr u8 kPattern = 0x25, kPimboPeriod = 0xC3, kPimboMode = 0xC0, kRegularly = 3;
  OpticalWatch watch("sensefw_wx74");
  watch.start();
  EXPECT_EQ(watch.host.set(kOptical, kPimboPeriod, {1, 0, 0, 0, 5, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(watch.host.set(kOptical, kPimboMode, {kRegularly}).status, IoStatus::ok);
  const auto pattern_in = [&](u8 mode) {
    watch.choose(mode);
    watch.run_for(soc::kSecond);
    return watch.host.get(kOptical, kPattern).data.at(0);
  };
  EXPECT_NE(pattern_in(kBandPass), 0);
  EXPECT_EQ(pattern_in(0), 0);
}

// During an episode of gain control, the chip also measures two LEDs that no heart-rate algorithm uses.
TEST(SecondOpticalTest, GainControlAdjustsAllLedsThatItMeasures) {
  constexpr u8 kPimboMode = 0xC0, kRegularly = 3;
  constexpr std::size_t kSlots = 7, kDarkSamples = 2;
  OpticalWatch watch("sensefw_wx74");
  watch.start();
  watch.request_all_frames();
  EXPECT_EQ(watch.host.set(kOptical, kPimboMode, {kRegularly}).status, IoStatus::ok);
  watch.choose(kBeats);
  watch.run_for(2 * soc::kSecond);
  const auto samples = watch.frames().back().samples;
  ASSERT_EQ(samples.size(), 2 * kSlots);
  for (std::size_t i = kDarkSamples; i < samples.size(); ++i) EXPECT_GT(samples[i].current, 0) << i;
}

// The latest motion of the wrist is only calculated for the continuous heart rate. In other modes, the frames must not
// contain an old value.
TEST_P(OpticalTest, FramesOnlyContainMotionThatIsUpToDate) {
  for (const u8 mode : {kContinuous, kBandPass}) {
    choose(mode);
    run_for(2 * soc::kSecond);
    const Frame frame = frames().back();
    EXPECT_EQ(frame.motion.at(0).status == kMotionValid, mode == kContinuous) << int{mode};
    EXPECT_EQ(frame.motion.at(1).status, kMotionValid) << "the orientation";
  }
}

TEST(SecondOpticalTest, RejectsUnknownGainControlClients) {
  constexpr u8 kPimboClient = 0xC6;
  OpticalWatch watch("sensefw_wx74");
  watch.start();
  for (const u8 client : {0, 1, 2})
    EXPECT_EQ(watch.host.set(kOptical, kPimboClient, {client}).status, IoStatus::ok) << int{client};
  for (const u8 client : {3, 4, 5})
    EXPECT_EQ(watch.host.set(kOptical, kPimboClient, {client}).status, IoStatus::error) << int{client};
  EXPECT_EQ(watch.host.get(kOptical, kPimboClient).data, Bytes{2});
}

struct FirstOpticalTest : testing::Test, OpticalWatch {
  FirstOpticalTest() : OpticalWatch("sensefw_wx72") {
    start();
    request_all_frames();
  }
};

TEST_F(FirstOpticalTest, ReportsTheWearersPulseForEachPhotodiode) {
  constexpr u8 kBandPass = 7, kFeature = 0x47;
  constexpr std::size_t kMotion = 4 + 24, kAmplitude = 4 + 40;
  constexpr double kVariance = 0.5 * 0.5 / 2 * (1 << 24);
  machine.always_on.acceleration = [](double seconds) {
    return host::AlwaysOnProcessor::Acceleration{0.5 * std::sin(10 * seconds), 0, 1};
  };
  choose(kBandPass);
  run_for(30 * soc::kSecond);
  u32 count = 0;
  for (const host::SensingReport& report : host.reports) {
    if (report.interface != kOptical || report.bytes[0] != kFeature) continue;
    ++count;
    EXPECT_GT(std::abs(host::value_at<s32>(report.bytes, kAmplitude)), 10'000);
    EXPECT_NEAR(host::value_at<s32>(report.bytes, kMotion), kVariance, 0.1 * kVariance);
  }
  EXPECT_GE(count, 8u) << "four photodiodes, at least twice";
}

// Only the image restarts, so the chip keeps its power and its settings.
TEST_P(OpticalTest, LedsStayOffAfterARestartUntilTheHostStartsTheDevice) {
  constexpr u32 kLedPin = 45;  // only used in the second generation
  choose(kBeats);
  run_for(500 * soc::kMillisecond);
  EXPECT_TRUE(machine.optical_front_end->is_measuring());
  host.reset_connection();
  machine.session.start();
  ASSERT_TRUE(machine.session.run_until([&] { return host.devices.contains(kOptical); }));
  EXPECT_FALSE(machine.optical_front_end->is_measuring());
  EXPECT_FALSE(machine.pins.level(kLedPin));
  start();
  request_all_frames();
  choose(kBeats);
  run_for(500 * soc::kMillisecond);
  EXPECT_GT(frames().size(), 50u);
}

TEST_P(OpticalTest, ReportsWhetherTheFrontEndMeasures) {
  constexpr u8 kStatus = 0xA0, kMeasures = 1, kRests = 6;
  for (const auto& [mode, state] : {std::pair{kBeats, kMeasures}, {u8{0}, kRests}}) {
    choose(mode);
    run_for(500 * soc::kMillisecond);
    EXPECT_EQ(host.get(kOptical, kStatus).data.back(), state) << int{mode};
  }
}

TEST_F(FirstOpticalTest, MarksClippedSamplesAsSaturatedIfTheChipReportsThis) {
  constexpr u8 kInject = 0x70, kFrames = 5;
  choose(kBandPass);
  run_for(soc::kSecond);
  host.reports.clear();
  EXPECT_EQ(host.set(kOptical, kInject, {0, kFrames, kFrames}).status, IoStatus::ok);
  run_for(100 * soc::kMillisecond);
  u32 count = 0;
  for (const Frame& frame : frames())
    count += std::ranges::any_of(frame.samples, [](const OpticalSample& sample) {
      return sample.flags == (kSampleClipped | kSampleSaturated);
    });
  EXPECT_EQ(count, u32{kFrames});
}

TEST_F(FirstOpticalTest, StartsThePendingModeOnceTheHostUnlocksTheFrontEnd) {
  constexpr u8 kChoices = 0x25, kSuspension = 1, kOff = 1, kOn = 2;
  EXPECT_EQ(host.set(kOptical, kChoices, {kSuspension, kOn}).status, IoStatus::ok);
  choose(kBeats);
  run_for(200 * soc::kMillisecond);
  EXPECT_EQ(mode(), 0);
  EXPECT_EQ(host.set(kOptical, kChoices, {kSuspension, kOff}).status, IoStatus::ok);
  run_for(200 * soc::kMillisecond);
  EXPECT_EQ(mode(), kBeats);
}

// In the first generation, a mode only begins while the front end is locked if the chip also restarts.
TEST_P(OpticalTest, MeasuresInAModeThatBeganWhileTheFrontEndWasLocked) {
  constexpr u8 kChoices = 0x25, kSuspension = 1, kOff = 1, kOn = 2, kSecondOfPulse = 0x98;
  EXPECT_EQ(host.set(kOptical, kChoices, {kSuspension, kOn}).status, IoStatus::ok);
  choose(kBandPass);
  run_for(200 * soc::kMillisecond);
  for (const bool on : {false, true}) machine.optical_front_end->set_power(on);
  run_for(200 * soc::kMillisecond);
  EXPECT_EQ(mode(), kBandPass);
  EXPECT_EQ(host.set(kOptical, kChoices, {kSuspension, kOff}).status, IoStatus::ok);
  run_for(2 * soc::kSecond);
  EXPECT_TRUE(std::ranges::any_of(host.reports, [](const host::SensingReport& report) {
    return report.interface == kTelurix && report.bytes[0] == kSecondOfPulse;
  }));
}

TEST_F(FirstOpticalTest, IdleLedSettingTakesEffectWithTheNextFrame) {
  constexpr u8 kOffWhileIdle = 0x07;
  EXPECT_EQ(host.set(kOptical, kOffWhileIdle, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kOptical, kOffWhileIdle).data.at(0), 0) << "it changes with the next frame";
  choose(kBeats);
  run_for(100 * soc::kMillisecond);
  EXPECT_EQ(host.get(kOptical, kOffWhileIdle).data.at(0), 1);
}

// With the setting "always", the firmware sends two records for each frame, even if the heart rate is unknown: first
// the one about the episode, then the one about the heart rates that can start it.
TEST_F(FirstOpticalTest, SendsPimboRecordsEvenIfTheHeartRateIsUnknown) {
  constexpr u8 kPimboMode = 0xC0, kAtHighRates = 4, kPimboEvents = 0xC7, kAlways = 3, kShortRecord = 0x91;
  constexpr u32 kEpisodeRecord = 0x3C, kHeartRateRecord = 0x3E;
  EXPECT_EQ(host.set(kOptical, kPimboMode, {kAtHighRates}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kPimboEvents, {kAlways, 0, kAlways}).status, IoStatus::ok);
  choose(kBandPass);
  run_for(soc::kSecond);
  u32 count = 0;
  for (const host::SensingReport& report : host.reports) {
    if (report.interface != kTelurix || report.bytes[0] != kShortRecord) continue;
    ASSERT_EQ(host::value_at<u32>(report.bytes, 1), count++ % 2 ? kHeartRateRecord : kEpisodeRecord);
  }
  EXPECT_GT(count, 200u);
}

// The execution time includes sending the frame to the host.
TEST_P(OpticalTest, FramesOfAnAlgorithmPrecedeItsExecutionTime) {
  constexpr u8 kAllFrames = 0x05, kAlgorithmFrames = 0x06, kEnables = 0x21, kSwitchProbe = 0xD8;
  constexpr u8 kTachogram = 2, kTachogramProbe = 4;
  EXPECT_EQ(host.set(kOptical, kAllFrames, {0, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kAlgorithmFrames, {1 << kTachogram, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kEnables, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kComm, kSwitchProbe, {1, kTachogramProbe}).status, IoStatus::ok);
  host.reports.clear();
  choose(kBeats);
  run_for(500 * soc::kMillisecond);
  u32 frames = 0, times = 0;
  for (const host::SensingReport& report : host.reports) {
    frames += is_frame(report);
    if (report.interface == kComm && report.bytes[0] == kProbe) ASSERT_EQ(++times, frames);
  }
  EXPECT_GT(times, 10u);
}

// The detection of skin contact has a lower rate than the slow measurements, and processes each frame before them.
TEST_F(FirstOpticalTest, AlgorithmsDoNotChangeTheSampleRatesOfOthers) {
  constexpr u8 kMode = 0x00, kAllFrames = 0x05, kAlgorithmFrames = 0x06, kEnables = 0x21;
  constexpr u8 kSlowMeasurement = 1;  // bit 16 of the algorithms
  EXPECT_EQ(host.set(kOptical, kAllFrames, {0, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kAlgorithmFrames, {0, 0, kSlowMeasurement, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kEnables, {1}).status, IoStatus::ok);
  for (const CommInterface device : {kVandrel, kFerrane}) {
    EXPECT_EQ(host.set(device, kMode, {1}).status, IoStatus::ok);
    run_for(soc::kSecond);
  }
  host.reports.clear();
  run_for(500 * soc::kMillisecond);
  std::map<u8, std::set<u16>> rates;  // by slot
  for (const Frame& frame : frames())
    for (const OpticalSample& sample : frame.samples) rates[sample.slot].insert(sample.rate);
  EXPECT_GT(rates.size(), 8u);
  for (const auto& [slot, found] : rates) EXPECT_EQ(found.size(), 1u) << int{slot};
}

// Since a frame contains its motion samples, the host can replay it for an algorithm that needs motion.
TEST_F(FirstOpticalTest, FramesContainTheMotionSinceTheLastFrame) {
  constexpr u32 kFramesASecond = 8, kMotionsASecond = 32;
  constexpr double kGravity = 65536;
  choose(kContinuous);
  run_for(2 * soc::kSecond);
  const auto last = std::ranges::find_if(host.reports.rbegin(), host.reports.rend(), is_frame);
  ASSERT_NE(last, host.reports.rend());
  EXPECT_TRUE(frames().back().samples.at(0).status & kFrameHasMotion);
  const auto [head, records] = find_section(last->bytes, {kMotionSection});
  ASSERT_EQ(head.count, 1 + kMotionsASecond / kFramesASecond) << "behind what it was like lately";
  for (u32 i = 1; i < head.count; ++i) {
    const auto motion = host::value_at<MotionSample>(last->bytes, records + i * sizeof(MotionSample));
    EXPECT_EQ(motion.status, kMotionValid);
    EXPECT_NEAR(std::hypot(motion.x, motion.y, motion.z), kGravity, kGravity / 10);
  }
}

// After too much light, the LEDs stay off even in normal light, until the host selects a mode that ignores the amount
// of light.
TEST_F(FirstOpticalTest, LedsStayOffAfterTooMuchAmbientLight) {
  constexpr u8 kMode = 0x00, kForcedMode = 0x01, kMonitoring = 0x24;
  const auto are_on = [this] { return (machine.optical_front_end->get(0, kMonitoring) & 1) != 0; };
  choose(kBeats);
  EXPECT_EQ(host.set(kOptical, kForcedMode, {2}).status, IoStatus::ok);
  run_for(soc::kSecond);
  EXPECT_EQ(host.get(kOptical, kMode).data, Bytes{1});
  EXPECT_TRUE(are_on());
  machine.skin.daylight = 1000;
  run_for(soc::kSecond);
  EXPECT_FALSE(are_on());
  machine.skin.daylight = soc::Skin().daylight;
  run_for(soc::kSecond);
  EXPECT_FALSE(are_on());
  EXPECT_EQ(host.set(kOptical, kForcedMode, {1}).status, IoStatus::ok);
  run_for(soc::kSecond);
  EXPECT_TRUE(are_on());
}

// At its end, direct mode resets the chip, which then ignores too much light until the firmware restores the reaction
// that the host has forced.
TEST_F(FirstOpticalTest, ReactionToTooMuchLightWorksAgainAfterDirectHostControl) {
  constexpr u8 kForcedMode = 0x01, kCutsLights = 1, kMonitoring = 0x24, kDirect = 0x30, kMeasures = 0x32;
  const auto are_on = [this] { return (machine.optical_front_end->get(0, kMonitoring) & 1) != 0; };
  choose(kBeats);
  for (const auto& [report, value] :
       {std::pair{kForcedMode, 1 + kCutsLights}, {kDirect, 1}, {kMeasures, 0}, {kDirect, 0}}) {
    EXPECT_EQ(host.set(kOptical, report, {static_cast<u8>(value)}).status, IoStatus::ok);
    run_for(500 * soc::kMillisecond);
  }
  EXPECT_TRUE(are_on());
  machine.skin.daylight = 1000;
  run_for(soc::kSecond);
  EXPECT_FALSE(are_on());
}

TEST_F(FirstOpticalTest, DrivesNoLedsWhileTheHostDisablesThem) {
  constexpr u8 kOffWhileIdle = 0x07, kSlotSize = 12;
  const auto drives = [this] {
    std::vector<u32> drives;
    for (u32 slot = 1; slot <= 4; ++slot)
      drives.push_back(machine.optical_front_end->get(1, kSlotSize * slot) & 15u);
    return drives;
  };
  choose(kBeats);
  run_for(200 * soc::kMillisecond);
  const auto usual = drives();
  EXPECT_EQ(std::ranges::count(usual, 0u), 0);
  for (const bool off : {true, false, true}) {
    EXPECT_EQ(host.set(kOptical, kOffWhileIdle, {off}).status, IoStatus::ok);
    run_for(50 * soc::kMillisecond);
    EXPECT_EQ(drives(), off ? std::vector<u32>(4) : usual);
  }
}

// The continuous heart rate needs few lights. From time to time, gain control also measures the lights that a
// measurement of single beats would need, for a few seconds (an episode).
TEST_F(FirstOpticalTest, GainControlTemporarilyMeasuresAdditionalLights) {
  constexpr u8 kPimbo = 0xC0, kPeriod = 0xC3, kRegularly = 3, kFewSamples = 6;
  const auto measures_more = [this] {
    host.reports.clear();
    run_for(soc::kSecond);
    const auto all = frames();
    EXPECT_FALSE(all.empty());
    return !all.empty() && all.back().head.count > kFewSamples;
  };
  choose(kContinuous);
  run_for(soc::kSecond);
  EXPECT_FALSE(measures_more());
  EXPECT_EQ(host.set(kOptical, kPeriod, {100, 0, 0, 0, 3, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kPimbo, {kRegularly}).status, IoStatus::ok);
  run_for(soc::kSecond);
  EXPECT_TRUE(measures_more());
  run_for(2 * soc::kSecond);
  EXPECT_FALSE(measures_more()) << "the episode is over";
}

TEST_F(FirstOpticalTest, MeasuresTheSequenceThatTheHostDefines) {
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
  run_for(soc::kSecond);
  const auto all = frames();
  ASSERT_GT(all.size(), 100u);
  for (std::size_t i = all.size() - 4; i < all.size(); ++i) {
    EXPECT_EQ(all[i].head.time - all[i - 1].head.time, 24'000'000u / 128);
    const auto measured = std::ranges::count(all[i].samples, kSampleValid, &OpticalSample::flags);
    EXPECT_EQ(measured + std::ranges::count(all[i - 1].samples, kSampleValid, &OpticalSample::flags),
              1 + 2 + 2)
        << "the third slot has no photodiodes";
    const MotionSample& motion = all[i].motion.at(1);
    EXPECT_EQ(motion.status, kMotionValid);
    EXPECT_EQ(motion.rate, 128);
    EXPECT_EQ(motion.z, -65536) << "gravity";
  }
  for (const CommInterface other : {kFerrane, kVandrel})
    EXPECT_EQ(host.set(other, 0x00, {1}).status, IoStatus::not_permitted) << int{other};

  constexpr u8 kAllFrames = 0x05, kAlgorithmFrames = 0x06, kEnables = 0x21, kOwnAlgorithm = 15;
  EXPECT_EQ(host.set(kOptical, kAllFrames, {0, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kAlgorithmFrames, {0, 1 << (kOwnAlgorithm - 8), 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kEnables, {1}).status, IoStatus::ok);
  host.reports.clear();
  run_for(soc::kSecond);
  EXPECT_NEAR(static_cast<double>(frames().size()), 128, 2);
  choose(0);
  EXPECT_EQ(host.set(kFerrane, 0x00, {1}).status, IoStatus::not_ready) << "it has not ended yet";
  run_for(100 * soc::kMillisecond);
  EXPECT_EQ(host.set(kFerrane, 0x00, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kTelurix, 0x00, {kHostsOwn}).status, IoStatus::not_permitted) << "nor beside others";
  run_for(100 * soc::kMillisecond);
  EXPECT_EQ(host.set(kFerrane, 0x00, {0}).status, IoStatus::ok);
  run_for(300 * soc::kMillisecond);
  describe(0x30, {1});
}

// The host may define up to eight patterns. In this sequence, only the last pattern measures with all photodiodes.
TEST_F(FirstOpticalTest, MeasuresAllPatternsThatTheHostDefines) {
  constexpr u8 kMode = 0x00, kHostsOwn = 12, kOpen = 0x30, kPatterns = 8;
  Bytes slots{kPatterns};
  for (u8 pattern = 0; pattern < kPatterns; ++pattern)
    slots.insert(slots.end(), {pattern, 1, static_cast<u8>(pattern == kPatterns - 1)});
  const std::pair<u8, Bytes> steps[] = {{kOpen, {1}},
                                        {0x31, {64, 0}},
                                        {0x33, {kPatterns}},
                                        {0x36, {2}},
                                        {0x34, slots},
                                        {0x32, {kPatterns, 0, 1, 2, 3, 4, 5, 6, 7}},
                                        {0x39, {2, 0, 1, 1, 15}},
                                        {0x3A, {2, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
                                        {kOpen, {0}},
                                        {kMode, {kHostsOwn}}};
  for (const auto& [report, data] : steps)
    ASSERT_EQ(host.set(kTelurix, report, data).status, IoStatus::ok) << int{report};
  run_for(soc::kSecond);
  const auto all = frames();
  ASSERT_GT(all.size(), 50u);
  std::size_t samples = 0;
  for (std::size_t i = all.size() - kPatterns; i < all.size(); ++i) samples += all[i].samples.size();
  EXPECT_EQ(samples, 7u * 1 + 4);
}

// Hosts repeat a request that is answered with "not ready", but not one that is not permitted.
TEST_F(FirstOpticalTest, HostsMeasurementIsNotReadyDuringAnotherRequest) {
  constexpr u8 kMode = 0x00, kHostsOwn = 12;
  choose(kContinuous);
  run_for(soc::kSecond);
  choose(0);
  EXPECT_EQ(host.set(kTelurix, kMode, {kHostsOwn}).status, IoStatus::not_ready);
  run_for(300 * soc::kMillisecond);
  EXPECT_EQ(host.set(kTelurix, kMode, {kHostsOwn}).status, IoStatus::bad_argument) << "nothing is described";
}

// The host may cancel its measurement while the front end is still being configured for it.
TEST_F(FirstOpticalTest, HostCanDefineANewMeasurementAfterCancellingOne) {
  constexpr u8 kMode = 0x00, kHostsOwn = 12, kOpen = 0x30;
  const std::pair<u8, Bytes> steps[] = {{kOpen, {1}}, {0x31, {128, 0}},     {0x33, {1}},
                                        {0x36, {1}},  {0x34, {1, 0, 1, 0}}, {0x32, {1, 0}},
                                        {kOpen, {0}}, {kMode, {kHostsOwn}}};
  for (const auto& [report, data] : steps)
    ASSERT_EQ(host.set(kTelurix, report, data).status, IoStatus::ok) << int{report};
  while (host.set(kTelurix, kMode, {0}).status == IoStatus::not_ready) {
  }
  EXPECT_EQ(mode(), 0) << "the sequence was not measured yet";
  run_for(300 * soc::kMillisecond);
  EXPECT_EQ(mode(), 0);
  EXPECT_EQ(host.set(kTelurix, kOpen, {1}).status, IoStatus::ok);
}

}  // namespace
