// needs: images/sensefw_wx74 images/sensefw_wx75 images/sensefw_wx76
// The second generation measures the heart rate continuously, and more precisely in short episodes.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <set>

#include "host/sense/heart_rate.h"
#include "host/sense/machine.h"
#include "sense/heart_rate/protocol.h"
#include "tests/sense/optical.h"

namespace {
using Bytes = host::SensingHost::Bytes;
constexpr u8 kMode = 0x00, kContinuous = 1;

struct Wearer {
  explicit Wearer(std::string_view image) : machine(image) {
    machine.session.boot();
    machine.session.run_until(
        [&] { return host.devices.contains(kTelurix) && host.devices.contains(kOptical); });
    EXPECT_EQ(host.set(kComm, kSetWakeMode, {kWakeByNotification}).status, IoStatus::ok);
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
  }
  void set(u8 report, const Bytes& data, IoStatus wanted = IoStatus::ok) {
    EXPECT_EQ(host.set(kTelurix, report, data).status, wanted) << std::hex << int{report};
  }

  host::SensingMachine machine;
  host::SensingHost& host = machine.host;
};

TEST(SecondGenerationHeartRate, FollowsThePulseFromRestToARun) {
  for (const char* const image : {"sensefw_wx74", "sensefw_wx75", "sensefw_wx76"}) {
    SCOPED_TRACE(image);
    constexpr double kStart = 30;  // when the run starts, in seconds
    Wearer wearer(image);
    wearer.machine.skin.pulse = [](double seconds) { return seconds < kStart ? 62 : 141; };
    wearer.machine.always_on.acceleration = [](double seconds) {
      constexpr double kSteps = 2.7;  // steps per second
      const double swing = seconds < kStart ? 0 : std::sin(2 * std::numbers::pi * kSteps * seconds);
      return host::AlwaysOnProcessor::Acceleration{swing, 0.5 * swing, 1 + 0.3 * swing};
    };
    host::HeartRate last{};
    wearer.host.on_report = [&](const host::SensingReport& report) {
      if (const auto rate = host::heart_rate(report)) last = *rate;
    };
    wearer.set(kMode, {kContinuous});
    wearer.machine.session.run_for(25 * soc::kSecond);
    EXPECT_NEAR(last.beats_per_minute, 62, 2);
    EXPECT_GT(last.confidence, 0.8);
    wearer.machine.session.run_for(35 * soc::kSecond);
    EXPECT_NEAR(last.beats_per_minute, 141, 3);
    wearer.set(kMode, {0});
    wearer.machine.session.run_for(soc::kSecond);
    wearer.host.reports.clear();
    wearer.machine.session.run_for(10 * soc::kSecond);
    EXPECT_TRUE(wearer.host.reports.empty()) << "it rests";
  }
}

// While the wearer runs, steps and arm swings change the measured light as much as the pulse.
TEST(SecondGenerationHeartRate, FollowsARunnerWithTheFilterForQuickPulses) {
  constexpr u8 kFilters = 0x6B;
  constexpr double kPulse = 141;
  Wearer wearer("sensefw_wx74");
  wearer.machine.skin.pulse = [](double) { return kPulse; };
  wearer.machine.start_movements({{soc::Wrist::running, 80}});
  u32 results = 0;
  double errors = 0;
  wearer.host.on_report = [&](const host::SensingReport& report) {
    const auto rate = host::heart_rate(report);
    if (!rate || report.time < 20 * soc::kSecond) return;
    ++results;
    errors += std::abs(rate->beats_per_minute - kPulse);
  };
  wearer.set(kFilters, {4, 4, 4});
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(75 * soc::kSecond);
  ASSERT_GE(results, 8u);
  EXPECT_LT(errors / results, 8);
}

// Each adjustment of the LEDs interrupts the heart rate for some seconds. While the wearer runs in the sun, the
// daylight at the wrist changes with each swing of the arm, but not in the long term.
TEST(SecondGenerationHeartRate, AdjustsTheLedsOnceForARunnerInTheSun) {
  constexpr u8 kAdjustment = 0x48;
  constexpr double kSwings = 1.35;  // per second
  Wearer wearer("sensefw_wx74");
  u32 adjustments = 0;
  wearer.host.on_report = [&](const host::SensingReport& report) {
    adjustments += report.interface == kOptical && report.bytes[0] == kAdjustment;
  };
  wearer.set(kMode, {kContinuous});
  for (double seconds = 0; seconds < 75; seconds += 0.1) {
    wearer.machine.skin.daylight = 0.36 + 0.24 * std::sin(2 * std::numbers::pi * kSwings * seconds);
    wearer.machine.session.run_for(100 * soc::kMillisecond);
  }
  EXPECT_EQ(adjustments, 1u);
}

// Before a workout, the host ends the continuous measurement and raises the limit for single beats. The measurement
// ends some frames later, at a time that depends on the phase of its frames.
TEST(SecondGenerationHeartRate, EndOfTheContinuousModeKeepsANewLimit) {
  constexpr u8 kLimit = 0x70;
  const Bytes kWorkout{1, 200, 0}, kDefault{1, 150, 1};
  Wearer wearer("sensefw_wx74");
  for (const soc::Time phase : {0, 30, 60, 90}) {
    wearer.set(kMode, {kContinuous});
    wearer.machine.session.run_for(soc::kSecond + phase * soc::kMillisecond);
    wearer.set(kMode, {0});
    wearer.set(kLimit, kWorkout);
    wearer.machine.session.run_for(soc::kSecond / 2);
    EXPECT_EQ(wearer.host.get(kTelurix, kLimit).data, kWorkout) << phase;
  }
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(soc::kSecond);
  wearer.set(kMode, {0});
  wearer.machine.session.run_for(soc::kSecond / 2);
  EXPECT_EQ(wearer.host.get(kTelurix, kLimit).data, kDefault) << "earlier settings end with the measurement";
}

// While too much light saturates the photodiodes, no beats are found. The times of later beats must include this gap.
TEST(SecondGenerationHeartRate, BeatTimesStayCorrectAfterTooMuchLight) {
  constexpr u8 kBeats = 6;
  Wearer wearer("sensefw_wx74");
  std::vector<double> delays;  // from each beat to its report, plus the start of the measurement
  wearer.host.on_report = [&](const host::SensingReport& report) {
    if (const auto beat = host::heart_beat(report))
      delays.push_back(static_cast<double>(report.time) / soc::kSecond - beat->time);
  };
  wearer.set(kMode, {kBeats});
  wearer.machine.session.run_for(5 * soc::kSecond);
  ASSERT_FALSE(delays.empty());
  const double before = delays.back();
  wearer.machine.skin.daylight = 8;
  wearer.machine.session.run_for(5 * soc::kSecond);
  wearer.machine.skin.daylight = soc::Skin{}.daylight;
  wearer.machine.session.run_for(5 * soc::kSecond);
  EXPECT_NEAR(delays.back(), before, 1);
}

// If the always-on processor has never sent a motion sample, the wrist counts as still.
TEST(SecondGenerationHeartRate, IsMeasuredEvenWithoutMotionSamples) {
  Wearer wearer("sensefw_wx74");
  wearer.machine.always_on.lost_samples = ~0u;
  host::HeartRate last{};
  wearer.host.on_report = [&](const host::SensingReport& report) {
    if (const auto rate = host::heart_rate(report)) last = *rate;
  };
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(15 * soc::kSecond);
  EXPECT_NEAR(last.beats_per_minute, 60, 2);
}

// In an episode, a more precise measurement replaces the continuous one for a while. An episode that was started
// because of a gap (a period without a reliable heart rate) ends when the host sends kVerdict.
TEST(SecondGenerationHeartRate, PreciseEpisodesTemporarilyReplaceTheContinuousMeasurement) {
  constexpr u8 kSpots = 0x8E, kTiming = 0x84, kForce = 0x90, kRefusals = 0x91, kVerdict = 0x9A;
  constexpr u8 kBegins = 0x92, kEnds = 0x93, kBeats = 0x88, kStream = 0x98, kBlocks = 0x9B;
  constexpr u64 kLit = 0xB8B0, kDark = 0xB8B1;  // messages to the system management controller
  const struct {
    u8 spots, kind, report;
    u32 code;
  } kEpisodes[] = {{1, 1, kBeats, 1}, {2, 1, kBlocks, 64}, {0, 2, kStream, 4}};
  Wearer wearer("sensefw_wx74");
  std::map<u8, u32> seen;
  u32 code = 0;
  wearer.host.on_report = [&](const host::SensingReport& report) {
    if (report.interface != kTelurix) return;
    ++seen[report.bytes[0]];
    if (report.bytes[0] == kBegins) code = host::value_at<u32>(report.bytes, 14);
  };
  wearer.set(kTiming, {60, 0, 10, 0, 0x20, 0x1C, 0, 0});  // ten seconds for each episode
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(10 * soc::kSecond);
  for (const auto& [spots, kind, report, wanted] : kEpisodes) {
    SCOPED_TRACE(wanted);
    seen.clear();
    wearer.machine.management_words.clear();
    wearer.set(kSpots, {spots});
    wearer.set(kForce, {kind, 0});
    wearer.machine.session.run_for(12 * soc::kSecond);
    wearer.set(kVerdict, {1});
    wearer.machine.session.run_for(20 * soc::kSecond);
    EXPECT_EQ(seen[kBegins], 1u);
    EXPECT_EQ(code, wanted);
    EXPECT_GT(seen[report], 5u);
    EXPECT_EQ(seen[kEnds], 1u);
    EXPECT_GT(seen[0x80], 0u) << "then it is as before";
    EXPECT_EQ(wearer.machine.management_words, (std::vector<u64>{kLit, kDark}));
  }
  EXPECT_EQ(wearer.host.get(kTelurix, kRefusals).data, (Bytes{1, 0})) << "the last kind has no budget";
}

// The host forces an episode, in which the watch measures more than usual until the host sends kVerdict. The host must
// therefore learn that the episode has begun, even if frames have filled the buffer while the host slept.
TEST(SecondGenerationHeartRate, ReportsTheEpisodeToAHostThatSlept) {
  constexpr u8 kForce = 0x90, kVerdict = 0x9A, kBegins = 0x92, kEnds = 0x93, kFrames = 0x05, kModes = 0x43;
  constexpr u32 kBandPass = 1 << 6;
  Wearer wearer("sensefw_wx74");
  std::vector<u8> told;
  std::map<u8, u32> algorithms;  // running algorithms, as reported by each device
  wearer.host.on_report = [&](const host::SensingReport& report) {
    const u8 id = report.bytes[0];
    if (report.interface == kTelurix && (id == kBegins || id == kEnds)) told.push_back(id);
    if (id == kModes) algorithms[report.interface] = host::value_at<u32>(report.bytes, 15);
  };
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(10 * soc::kSecond);
  EXPECT_EQ(wearer.host.set(kOptical, kFrames, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok);
  wearer.set(kForce, {2, 80});
  wearer.host.sleep_for(120 * soc::kSecond);
  wearer.machine.session.run_for(122 * soc::kSecond);
  EXPECT_EQ(told, std::vector<u8>{kBegins});
  for (const u8 device : {kOptical, kTelurix}) EXPECT_TRUE(algorithms[device] & kBandPass) << int{device};
  wearer.set(kVerdict, {1});
  wearer.host.sleep_for(10 * soc::kSecond);
  wearer.machine.session.run_for(12 * soc::kSecond);
  EXPECT_EQ(told, (std::vector<u8>{kBegins, kEnds}));
}

TEST(SecondGenerationHeartRate, EndOfTheModeCancelsAForcedEpisode) {
  constexpr u8 kForce = 0x90, kBegins = 0x92;
  Wearer wearer("sensefw_wx74");
  bool has_begun = false;
  wearer.host.on_report = [&](const host::SensingReport& report) {
    has_begun |= report.interface == kTelurix && report.bytes[0] == kBegins;
  };
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(2 * soc::kSecond);
  wearer.set(kForce, {2, 5});
  wearer.set(kMode, {0});
  wearer.machine.session.run_for(soc::kSecond);
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(20 * soc::kSecond);
  EXPECT_FALSE(has_begun);
}

// Each algorithm receives frames at its own rate. The host can select an algorithm to receive the same frames.
TEST(SecondGenerationHeartRate, SendsTheHostOnlyFramesOfTheSelectedAlgorithm) {
  constexpr u8 kEnables = 0x21, kAlgorithms = 0x06, kVarianceArbiter = 1;
  Wearer wearer("sensefw_wx74");
  struct Frame {
    FrameSection samples, motions, context;
    MotionSample motion;
    u32 running, rate;
  };
  std::vector<Frame> frames;
  wearer.host.on_report = [&](const host::SensingReport& report) {
    if (!OpticalWatch::is_frame(report)) return;
    Reader reader(std::as_bytes(std::span(report.bytes)).subspan(OpticalWatch::kContainerHead));
    Frame& frame = frames.emplace_back();
    frame.samples = reader.read<FrameSection>();
    frame.rate = Reader(reader.read_bytes(frame.samples.length)).read<OpticalSample>().rate;
    frame.motions = reader.read<FrameSection>();
    frame.motion = Reader(reader.read_bytes(frame.motions.length)).read<MotionSample>();
    frame.context = reader.read<FrameSection>();
    frame.running = reader.read<FrameContext>().running;
  };
  EXPECT_EQ(wearer.host.set(kOptical, kEnables, {1, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(wearer.host.set(kOptical, kAlgorithms, {1 << kVarianceArbiter, 0, 0, 0}).status, IoStatus::ok);
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(5 * soc::kSecond);
  ASSERT_GT(frames.size(), 20u);
  for (u32 i = 0; i < frames.size(); ++i) {
    const Frame& frame = frames[i];
    ASSERT_EQ(frame.running, 1u << kVarianceArbiter);
    ASSERT_EQ(+frame.samples.number, i);
    ASSERT_EQ(+frame.motions.number, i);
    ASSERT_EQ(+frame.context.number, i);
    ASSERT_EQ(+frame.motion.rate, frame.rate);
  }
}

// Between two measurements, the wearer has turned the wrist, but it rests during both of them.
TEST(SecondGenerationHeartRate, DoesNotMistakeANewWristPositionForMovement) {
  Wearer wearer("sensefw_wx75");
  std::vector<HeartRateReport> results;
  wearer.host.on_report = [&](const host::SensingReport& report) {
    if (const auto result = host::decode_report<HeartRateReport>(report, kTelurix))
      results.push_back(*result);
  };
  for (const auto& position : {host::AlwaysOnProcessor::Acceleration{0, 0, 1}, {-1, 0, 0}}) {
    wearer.machine.always_on.acceleration = [=](double) { return position; };
    wearer.set(kMode, {kContinuous});
    wearer.machine.session.run_for(8 * soc::kSecond);
    wearer.set(kMode, {0});
    wearer.machine.session.run_for(soc::kSecond);
  }
  ASSERT_EQ(results.size(), 2u);
  for (const HeartRateReport& result : results) {
    EXPECT_EQ(result.motion_count, 0);
    EXPECT_EQ(+result.spread, 0u);
  }
}

// Light is captured either in a mode that the host selects, or in episodes of the continuous measurement. The mode uses
// smoothed motion samples, the episodes use raw ones.
TEST(SecondGenerationHeartRate, LightSamplesStateWhichTypeOfMeasurementCapturedThem) {
  constexpr u8 kCapture = 13, kSpots = 0x8E, kForce = 0x90, kBlock = 0x9B;
  constexpr std::size_t kPurpose = 13, kRow = 22;
  constexpr u32 kRaw = 0x100, kSmooth = 0x600;
  Wearer wearer("sensefw_wx74");
  struct {
    u8 purpose;
    u32 flags;
  } last{};
  wearer.host.on_report = [&](const host::SensingReport& report) {
    if (report.interface != kTelurix || report.bytes[0] != kBlock) return;
    last.purpose = report.bytes[kPurpose];
    last.flags = host::value_at<u32>(report.bytes, kRow);
  };
  wearer.set(kMode, {kCapture});
  wearer.machine.session.run_for(3 * soc::kSecond);
  EXPECT_EQ(last.purpose, 1);
  EXPECT_EQ(last.flags, kSmooth);
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(10 * soc::kSecond);
  wearer.set(kSpots, {2});
  wearer.set(kForce, {1, 0});
  wearer.machine.session.run_for(10 * soc::kSecond);
  EXPECT_EQ(last.purpose, 2);
  EXPECT_EQ(last.flags, kRaw);
}

// Only the photodiodes that the running algorithm uses are reported.
TEST(SecondGenerationHeartRate, ReportsTheWearersPulseForEachPhotodiode) {
  constexpr u8 kSpots = 0x8E, kForce = 0x90, kFeature = 0x47;
  constexpr std::size_t kPhotodiodes = 4 + 21, kLight = 4 + 22;
  Wearer wearer("sensefw_wx74");
  std::set<std::pair<u8, u8>> seen;
  wearer.host.on_report = [&](const host::SensingReport& report) {
    if (report.interface == kOptical && report.bytes[0] == kFeature)
      seen.insert({report.bytes[kPhotodiodes], report.bytes[kLight]});
  };
  wearer.set(kMode, {kContinuous});
  wearer.machine.session.run_for(10 * soc::kSecond);
  wearer.set(kSpots, {1});
  wearer.set(kForce, {1, 0});
  wearer.machine.session.run_for(25 * soc::kSecond);
  EXPECT_EQ(seen, (std::set<std::pair<u8, u8>>{{1, 16}, {2, 32}, {1, 64}, {2, 128}}));
}

// The log is the optical thread's report with the highest stack usage, in particular if reports also wake the host.
TEST(SecondGenerationHeartRate, LogsDetectedBeats) {
  constexpr u8 kLog = 0x72, kTachogram = 6, kPiece = 0x90;
  constexpr std::size_t kRecordType = 1, kListKind = 27;
  constexpr u32 kBeatLog = 40, kBeat = 6;
  Wearer wearer("sensefw_wx74");
  u32 beats = 0;
  wearer.host.on_report = [&](const host::SensingReport& report) {
    beats += report.interface == kTelurix && report.bytes[0] == kPiece &&
             host::value_at<u32>(report.bytes, kRecordType) == kBeatLog && report.bytes[kListKind] == kBeat;
  };
  EXPECT_EQ(wearer.host.set(kComm, kSetWakeMode, {kWakeByReport}).status, IoStatus::ok);
  wearer.set(kLog, {1});
  wearer.set(kMode, {kTachogram});
  wearer.machine.session.run_for(10 * soc::kSecond);
  EXPECT_GT(beats, 5u);
}
}  // namespace
