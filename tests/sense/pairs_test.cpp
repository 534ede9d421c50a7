// needs: images/sensefw_wx72 images/sensefw_wx74
// Optical algorithms that run at the same time share the frames and the LEDs of the front end. An algorithm must send
// the same reports to the host whether or not other algorithms have run before.
#include <cmath>
#include <map>
#include <string_view>

#include "host/sense/heart_rate.h"
#include "tests/sense/optical.h"

namespace {
struct Mode {
  CommInterface device;
  u8 number;
};
constexpr Mode kContinuousRate{kTelurix, 1}, kTachogram{kTelurix, 6}, kBandPass{kTelurix, 7},
    kSkinContact{kFerrane, 1}, kSlowRows{kVandrel, 1}, kSlowEpisodes{kVandrel, 2};

struct Watch : OpticalWatch {
  explicit Watch(const std::string& image) : OpticalWatch(image) { start(); }
  void begin(const Mode& mode) {
    EXPECT_EQ(host.set(mode.device, 0x00, {mode.number}).status, IoStatus::ok) << int{mode.device};
  }
  void end(const Mode& mode) { begin({mode.device, 0}); }
  u8 number(const Mode& mode) { return host.get(mode.device, 0x00).data.at(0); }

  // The currents of the LEDs, by type and slot of the measurement, and the number of reports of each kind that a
  // device sends in two seconds.
  struct Output {
    std::map<std::pair<u8, u8>, u16> currents;
    std::map<u8, u32> reports;
  };
  Output output(const Mode& mode) {
    request_all_frames();
    host.reports.clear();
    run_for(2 * soc::kSecond);
    Output output;
    for (const host::SensingReport& report : host.reports)
      if (report.interface == mode.device) ++output.reports[report.bytes[0]];
    for (const Frame& frame : frames())
      for (const OpticalSample& sample : frame.samples)
        if (sample.current) output.currents[{sample.type, sample.slot}] = sample.current;
    EXPECT_EQ(host.set(kOptical, 0x05, {0, 0, 0, 0}).status, IoStatus::ok);
    return output;
  }
};

void expect_equal(const Watch::Output& found, const Watch::Output& alone) {
  EXPECT_EQ(found.currents.size(), alone.currents.size());
  for (const auto& [measurement, current] : alone.currents) {
    const auto& [type, slot] = measurement;
    ASSERT_TRUE(found.currents.contains(measurement)) << int{type} << ", slot " << int{slot};
    EXPECT_NEAR(found.currents.at(measurement), current, 0.1 * current)
        << int{type} << ", slot " << int{slot};
  }
  for (const auto& [id, count] : alone.reports) {
    ASSERT_TRUE(found.reports.contains(id)) << int{id};
    EXPECT_NEAR(found.reports.at(id), count, 1 + 0.05 * count) << int{id};
  }
}

struct Pairs {
  const char* image;
  Mode stays;
  std::vector<Mode> others;  // modes that start and end while `stays` runs
};
void PrintTo(const Pairs& pairs, std::ostream* out) { *out << pairs.image; }

struct OpticalPairs : testing::TestWithParam<Pairs> {};
INSTANTIATE_TEST_SUITE_P(, OpticalPairs,
                         testing::Values(Pairs{"sensefw_wx72", kBandPass, {kSkinContact, kSlowRows}},
                                         Pairs{"sensefw_wx72", kSkinContact, {kTachogram, kSlowRows}},
                                         Pairs{"sensefw_wx72", kSlowRows, {kContinuousRate, kSkinContact}},
                                         Pairs{"sensefw_wx74", kBandPass, {kSkinContact}},
                                         Pairs{"sensefw_wx74", kSkinContact, {kContinuousRate, kTachogram}}),
                         [](const auto& info) {
                           return info.param.image + ("_" + std::to_string(info.index));
                         });

TEST_P(OpticalPairs, EndedAlgorithmsDoNotChangeReportsOfRunningOnes) {
  const auto& [image, stays, others] = GetParam();
  constexpr soc::Time kSettling = 1500 * soc::kMillisecond;
  Watch watch(image);
  watch.begin(stays);
  watch.run_for(2 * kSettling);
  const Watch::Output alone = watch.output(stays);
  for (const Mode& other : others) {
    SCOPED_TRACE(testing::Message() << int{other.device} << " has come and gone");
    watch.begin(other);
    watch.run_for(kSettling);
    watch.end(other);
    watch.run_for(kSettling);
    expect_equal(watch.output(stays), alone);
  }
  for (const Mode& other : others) {
    SCOPED_TRACE(testing::Message() << int{other.device} << " was first");
    watch.end(stays);
    watch.begin(other);
    watch.run_for(kSettling);
    watch.begin(stays);
    watch.run_for(kSettling);
    watch.end(other);
    watch.run_for(2 * kSettling);
    expect_equal(watch.output(stays), alone);
  }
}

// While other algorithms run, gain control changes the LEDs. Each new current or gain restarts the front end's
// sequence of measurements, which must not delay the heart rate.
TEST(AlgorithmsTogether, ReportTheHeartRateEveryFiveSeconds) {
  const struct {
    const char* image;
    std::vector<Mode> others;
  } kCases[] = {{"sensefw_wx72", {kSkinContact, kSlowRows}}, {"sensefw_wx74", {kSkinContact}}};
  for (const auto& [image, others] : kCases) {
    SCOPED_TRACE(image);
    Watch watch(image);
    std::vector<double> times;
    watch.host.on_report = [&](const host::SensingReport& report) {
      if (host::heart_rate(report)) times.push_back(static_cast<double>(report.time) / soc::kSecond);
    };
    watch.begin(kContinuousRate);
    watch.run_for(7 * soc::kSecond);
    for (const Mode& other : others) {
      watch.begin(other);
      watch.run_for(5 * soc::kSecond);
    }
    ASSERT_EQ(times.size(), 1 + others.size());
    for (std::size_t i = 1; i < times.size(); ++i) EXPECT_NEAR(times[i] - times[i - 1], 5, 0.2);
  }
}

// Each change of a mode processes the waiting frames before their motion data has arrived. The Tachogram must use the
// light of these frames nevertheless.
TEST(AlgorithmsTogether, TachogramMissesNoLightDuringOtherModeChanges) {
  constexpr u8 kResult = 0x89;
  constexpr std::size_t kMissing = 45;
  for (const char* image : {"sensefw_wx72", "sensefw_wx74"}) {
    SCOPED_TRACE(image);
    Watch watch(image);
    watch.begin(kTachogram);
    watch.run_for(3 * soc::kSecond);
    watch.host.reports.clear();
    watch.begin(kSkinContact);
    watch.run_for(soc::kSecond);
    watch.end(kSkinContact);
    watch.run_for(2 * soc::kSecond);
    u32 results = 0;
    for (const host::SensingReport& report : watch.host.reports) {
      if (report.interface != kTelurix || report.bytes[0] != kResult) continue;
      ++results;
      EXPECT_EQ(host::value_at<u16>(report.bytes, kMissing), 0);
    }
    EXPECT_GE(results, 2u);
  }
}

// The continuous heart rate evaluates the variance of the wrist's acceleration. Samples that arrived earlier, for another
// algorithm, must not count.
TEST(AlgorithmsTogether, ContinuousHeartRateIgnoresEarlierMovement) {
  constexpr s32 kStill = 100, kStillMagnitude = 1000;  // in 1/2^24 g^2
  constexpr std::string_view kFirstGeneration = "sensefw_wx72";
  for (const char* image : {"sensefw_wx72", "sensefw_wx74"}) {
    SCOPED_TRACE(image);
    Watch watch(image);
    double movement = 0.5;  // in g
    watch.machine.always_on.acceleration = [&](double seconds) {
      return host::AlwaysOnProcessor::Acceleration{movement * std::sin(10 * seconds), 0, 1};
    };
    watch.begin(kTachogram);
    watch.run_for(5 * soc::kSecond);
    movement = 0;
    watch.run_for(soc::kSecond);
    watch.begin(kContinuousRate);
    watch.run_for(200 * soc::kMillisecond);
    watch.request_all_frames();
    watch.run_for(2 * soc::kSecond);
    const auto frames = watch.frames();
    ASSERT_GT(frames.size(), 10u);
    for (const auto& frame : frames) {
      EXPECT_EQ(frame.motion.at(0).status, kMotionValid);
      EXPECT_LT(frame.motion.at(0).x, kStill);
      // The second generation only starts the magnitude's filter now, and the filter needs some seconds to settle.
      if (image == kFirstGeneration) EXPECT_LT(frame.motion.at(0).y, kStillMagnitude);
    }
  }
}

TEST(AlgorithmsTogether, ResumeAfterTheHostControlledTheFrontEnd) {
  constexpr u8 kDirect = 0x30, kRun = 0x32;
  const struct {
    const char* image;
    std::vector<Mode> modes;
  } kCases[] = {{"sensefw_wx72", {kBandPass, kSkinContact, kSlowEpisodes}},
                {"sensefw_wx74", {kBandPass, kSkinContact}}};
  for (const auto& [image, modes] : kCases) {
    SCOPED_TRACE(image);
    Watch watch(image);
    for (const Mode& mode : modes) watch.begin(mode);
    watch.run_for(3 * soc::kSecond);
    const Watch::Output before = watch.output(kBandPass);
    for (const auto& [report, value] : {std::pair{kDirect, u8{1}}, {kRun, u8{0}}, {kDirect, u8{0}}}) {
      EXPECT_EQ(watch.host.set(kOptical, report, {value}).status, IoStatus::ok);
      watch.run_for(200 * soc::kMillisecond);
    }
    watch.run_for(3 * soc::kSecond);
    expect_equal(watch.output(kBandPass), before);
    for (const Mode& mode : modes) EXPECT_EQ(watch.number(mode), mode.number) << int{mode.device};
  }
}
}  // namespace
