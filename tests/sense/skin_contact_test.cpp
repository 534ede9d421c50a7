// needs: images/sensefw_wx72 images/sensefw_wx74
// The firmware detects whether the watch is worn, and reports it to the host.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "host/sense/heart_rate.h"
#include "host/sense/machine.h"
#include "host/sense/touches.h"
#include "sense/skin_contact/contact/contact_detector.h"
#include "sense/skin_contact/protocol.h"
#include "sense/variants/first_generation/skin_contact/light_comparison.h"

namespace {
using Bytes = host::SensingHost::Bytes;

struct SkinContactOn {
  explicit SkinContactOn(const std::string& image) : machine(image) {
    machine.session.boot();
    machine.session.run_until(
        [&] { return host.devices.contains(kFerrane) && host.devices.contains(kOptical); });
    EXPECT_EQ(host.set(kComm, kSetWakeMode, {kWakeByNotification}).status, IoStatus::ok);
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
  }
  void set(u8 report, const Bytes& data, IoStatus wanted = IoStatus::ok) {
    EXPECT_EQ(host.set(kFerrane, report, data).status, wanted) << std::hex << int{report};
  }
  Bytes get(u8 report) { return host.get(kFerrane, report).data; }

  struct Result {
    u8 is_on, reason, final_state = ContactDetector::kIdle;
    bool operator==(const Result&) const = default;
  };
  std::vector<Result> results() const {
    std::vector<Result> results;
    for (const host::SensingReport& report : host.reports)
      if (const auto result = host::decode_report<SkinContactReport>(report, kFerrane))
        results.push_back({result->result, result->reason, result->final_state});
    return results;
  }

  // The tighter the strap, the more light returns from the skin. It can saturate the photodiodes until gain control has
  // adjusted the LED again.
  void tighten_strap() {
    machine.skin.reflectance = 0.3;
    machine.skin.daylight = 0.2;
    set(0x00, {1});
    machine.session.run_for(10 * soc::kSecond);
    machine.skin.reflectance = 0.6;
  }

  // Makes gain control regularly measure additional lights for a short time (an episode).
  void tune_regularly(u8 seconds_between, u8 seconds) {
    constexpr u8 kMode = 0xC0, kPeriod = 0xC3, kRegularly = 3;
    EXPECT_EQ(host.set(kOptical, kPeriod, {seconds_between, 0, 0, 0, seconds, 0, 0, 0}).status, IoStatus::ok);
    EXPECT_EQ(host.set(kOptical, kMode, {kRegularly}).status, IoStatus::ok);
  }
  enum Tuning : u8 { kTuningBegins = 0x99, kTuningEnds = 0x9A };
  Bytes tunings() const {
    Bytes told;
    for (const host::SensingReport& report : host.reports)
      if (report.interface == kOptical &&
          (report.bytes[0] == kTuningBegins || report.bytes[0] == kTuningEnds))
        told.push_back(report.bytes[0]);
    return told;
  }

  host::SensingMachine machine;
  host::SensingHost& host = machine.host;
};

struct SkinContact : testing::Test, SkinContactOn {
  SkinContact() : SkinContactOn("sensefw_wx72") {}
};

// `snapshot` is the number of the report with all inputs of the detector's decision.
struct Generation {
  const char* image;
  u8 snapshot;
  std::size_t snapshot_size;
};
void PrintTo(const Generation& generation, std::ostream* out) { *out << generation.image; }
struct SkinContactOfEachGeneration : testing::TestWithParam<Generation>, SkinContactOn {
  SkinContactOfEachGeneration() : SkinContactOn(GetParam().image) {}
};
INSTANTIATE_TEST_SUITE_P(, SkinContactOfEachGeneration,
                         testing::Values(Generation{"sensefw_wx72", 0x92, 1306},
                                         Generation{"sensefw_wx74", 0x90, 696}),
                         [](const auto& info) { return std::string(info.param.image); });

// Messages to the system management controller: whether the optical sensor uses its LEDs.
constexpr u64 kLit = 0xB8B0, kDark = 0xB8B1;
}  // namespace

TEST_P(SkinContactOfEachGeneration, IsReportedWhenItBeginsAndEnds) {
  constexpr u8 kReportModes = 0x60, kWithResults = 2, kAlways = 1, kLights = 0x91;
  set(kReportModes, {kWithResults, kAlways});
  set(0x00, {1});
  machine.session.run_until([&] { return !results().empty(); }, 20 * soc::kSecond);
  ASSERT_EQ(results().size(), 1u);
  EXPECT_EQ(results()[0], (Result{1, kNoReason}));
  EXPECT_EQ(get(0x00), Bytes{1});
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_EQ(results().size(), 1u);

  machine.skin.reflectance = 0;
  machine.session.run_until([&] { return results().size() > 1; }, 5 * soc::kSecond);
  ASSERT_EQ(results().size(), 2u);
  EXPECT_EQ(results()[1].is_on, 0);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(get(0x00), Bytes{0}) << "nothing is watched any more";
  const auto is_snapshot = [](const host::SensingReport& report) {
    return report.interface == kFerrane && report.bytes[0] == GetParam().snapshot &&
           report.bytes.size() == GetParam().snapshot_size;
  };
  EXPECT_EQ(std::ranges::count_if(host.reports, is_snapshot), 2);
  const auto is_of_lights = [](const host::SensingReport& report) {
    return report.interface == kFerrane && report.bytes[0] == kLights && report.bytes.size() == 199;
  };
  EXPECT_GT(std::ranges::count_if(host.reports, is_of_lights), 8);

  // The last byte of a result names the state in which the detection ended.
  EXPECT_GE(results()[1].final_state, ContactDetector::kMonitoring);
  machine.skin.reflectance = soc::Skin{}.reflectance;
  set(0x00, {1});
  machine.session.run_until([&] { return results().size() > 2; }, 20 * soc::kSecond);
  ASSERT_EQ(results().size(), 3u);
  EXPECT_EQ(results()[2].final_state, ContactDetector::kIdle) << "a new measurement forgets the previous one";
}

// The second generation first checks modulated light, and then plain light. The host must receive a single result for
// both checks.
TEST(SkinContactOfTheSecondGeneration, SendsASingleResultForModulatedAndPlainLight) {
  for (const double reflectance : {0.05, 0.1, 0.2}) {
    SCOPED_TRACE(reflectance);
    SkinContactOn watch("sensefw_wx74");
    watch.machine.skin.reflectance = reflectance;
    watch.set(0x00, {1});
    watch.machine.session.run_for(40 * soc::kSecond);
    EXPECT_EQ(watch.results().size(), 1u);
  }
}

// When a loose strap is tightened, more light returns from the skin, and gain control dims the LEDs. The quick check
// must not end the contact because of this.
TEST(SkinContactOfTheSecondGeneration, ContinuesWhenALooseStrapIsTightened) {
  constexpr u8 kChecksModulated = 0x68;
  SkinContactOn watch("sensefw_wx74");
  watch.set(kChecksModulated, {0});
  watch.machine.skin.reflectance = 0.18;
  watch.set(0x00, {1});
  watch.machine.session.run_for(15 * soc::kSecond);
  watch.machine.skin.reflectance = 0.5;
  watch.machine.session.run_for(10 * soc::kSecond);
  EXPECT_EQ(watch.results(), (std::vector<SkinContactOn::Result>{{1, kNoReason}}));
}

// The kelsund chip and the optical front end share their reset pin. The firmware must soon stop restarting a defective
// chip, since the optical front end could never measure.
TEST(SkinContactOfTheSecondGeneration, IsDetectedBesideADefectiveKelsundChip) {
  SkinContactOn watch("sensefw_wx74");
  watch.machine.kelsund.wrong_answers = ~0u;
  EXPECT_EQ(watch.host.trigger(kKelsund), IoStatus::ok);
  watch.machine.session.run_for(5 * soc::kSecond);
  watch.set(0x00, {1});
  watch.machine.session.run_for(10 * soc::kSecond);
  EXPECT_EQ(watch.results(), (std::vector<SkinContactOn::Result>{{1, kNoReason}}));
}

// The regular summaries end with the wrist's movement. Without a client of the accelerometer, it is unknown.
TEST(SkinContactOfTheSecondGeneration, SummaryMarksUnknownMovement) {
  constexpr u8 kSummary = 0x70;
  constexpr std::size_t kMovement = 169;
  SkinContactOn watch("sensefw_wx74");
  watch.set(0x00, {1});
  const auto is_summary = [](const host::SensingReport& report) {
    return report.interface == kFerrane && report.bytes[0] == kSummary;
  };
  const auto& reports = watch.host.reports;
  watch.machine.session.run_until([&] { return std::ranges::any_of(reports, is_summary); },
                                  40 * soc::kSecond);
  const auto summary = std::ranges::find_if(reports, is_summary);
  ASSERT_NE(summary, reports.end());
  for (std::size_t i = 0; i < 4; ++i)
    EXPECT_EQ(host::value_at<u32>(summary->bytes, kMovement + sizeof(u32) * i), 0x7FFF'0000u) << i;
}

// Sunlight saturates the photodiodes, for example while the sleeve slips.
TEST_F(SkinContact, EndsOnlyAfterTwoSecondsOfSaturation) {
  set(0x00, {1});
  machine.session.run_for(10 * soc::kSecond);
  const auto shine_for = [this](soc::Time time) {
    machine.skin.daylight = 10;  // too strong for the lowest gain, so gain control cannot end the saturation
    machine.session.run_for(time);
    machine.skin.daylight = soc::Skin{}.daylight;
    machine.session.run_for(soc::kSecond);
  };
  shine_for(soc::kSecond / 2);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}}));
  shine_for(3 * soc::kSecond);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}, {0, kSaturated, ContactDetector::kMonitoring}}));
}

TEST_P(SkinContactOfEachGeneration, ContinuesWhenTheStrapIsTightened) {
  tighten_strap();
  machine.session.run_for(20 * soc::kSecond);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}}));
}

// The daylight is too strong for the present gain, but does not saturate the photodiodes.
TEST_F(SkinContact, ContinuesWhenTheWearerGoesOutdoors) {
  set(0x00, {1});
  machine.session.run_for(8 * soc::kSecond);
  machine.skin.daylight = 0.6;
  machine.session.run_for(10 * soc::kSecond);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}}));
}

// The kelsund chip shares its power pin with the optical chip, which detects the contact. The host may start the kelsund
// device much later.
TEST_F(SkinContact, ContinuesWhenTheHostStartsTheKelsundDevice) {
  constexpr u8 kState = 0x52, kIdle = 0;
  set(0x00, {1});
  machine.session.run_for(8 * soc::kSecond);
  EXPECT_EQ(host.trigger(kKelsund), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}}));
  EXPECT_EQ(host.get(kKelsund, kState).data, Bytes{kIdle});
}

// Beside the measurements for single heart beats, only some of the frames contain those for the contact.
TEST_F(SkinContact, EndIsNoticedAfterAFrameWasLost) {
  constexpr u8 kBeats = 6;
  EXPECT_EQ(host.set(kTelurix, 0x00, {kBeats}).status, IoStatus::ok);
  set(0x00, {1});
  machine.session.run_for(10 * soc::kSecond);
  machine.optical_front_end->is_silent = true;
  machine.session.run_for(4 * soc::kMillisecond);
  machine.optical_front_end->is_silent = false;
  machine.session.run_for(soc::kSecond);
  machine.skin.reflectance = 0;
  machine.session.run_for(3 * soc::kSecond);
  ASSERT_EQ(results().size(), 2u);
  EXPECT_EQ(results()[1].is_on, 0);
}

// For measurements in a laboratory, the host can hold the gains, also if more light then saturates the photodiodes.
TEST_F(SkinContact, GainsStayWhileTheHostHoldsThem) {
  constexpr u8 kCommand = 0x29, kHold = 0, kAdjusted = 0x48;
  for (const u8 client : {6, 8})
    EXPECT_EQ(host.set(kOptical, kCommand, {client, kHold}).status, IoStatus::ok);
  tighten_strap();
  const auto adjustments = [this] {
    return std::ranges::count_if(host.reports, [](const host::SensingReport& report) {
      return report.interface == kOptical && report.bytes[0] == kAdjusted;
    });
  };
  const auto before = adjustments();
  EXPECT_GT(before, 0);
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_EQ(adjustments(), before);
}

TEST_P(SkinContactOfEachGeneration, DetectsDarkSkin) {
  machine.skin.reflectance = 0.08;
  machine.skin.infrared = 20;
  set(0x00, {1});
  machine.session.run_for(8 * soc::kSecond);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}}));
}

// While the wearer closes the strap, gain control adjusts the LED to skin that still reflects little of its light.
TEST_P(SkinContactOfEachGeneration, ContinuesAfterTheWatchWasPutOnSlowly) {
  machine.skin.reflectance = 0.15;
  set(0x00, {1});
  machine.session.run_for(1500 * soc::kMillisecond);
  machine.skin.reflectance = soc::Skin{}.reflectance;
  machine.session.run_for(20 * soc::kSecond);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}}));
}

// The wearer loosens the strap again and takes the watch off while gain control still adjusts the LED.
TEST_P(SkinContactOfEachGeneration, EndsWithinTwoSecondsAlsoDuringAnAdjustment) {
  tighten_strap();
  machine.session.run_for(1200 * soc::kMillisecond);
  machine.skin.reflectance = 0;
  machine.session.run_for(2 * soc::kSecond);
  ASSERT_EQ(results().size(), 2u);
  EXPECT_EQ(results()[1].is_on, 0);
}

// Modulated light can be distinguished from daylight.
TEST_F(SkinContact, IsAlsoDetectedWithModulatedLight) {
  constexpr u8 kChecksModulated = 0x68;
  machine.skin.daylight = 0.5;
  set(kChecksModulated, {1});
  set(0x00, {1});
  machine.session.run_for(40 * soc::kSecond);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}}));
}

// While the host sleeps, reports about a finger on the glass fill the buffer for the host. The host must still receive
// the latest result about skin contact.
TEST_P(SkinContactOfEachGeneration, IsReportedToAHostThatSlept) {
  if (GetParam().snapshot == 0x92) {
    ASSERT_EQ(host::calibrate_touch(host), IoStatus::ok);
  }
  ASSERT_EQ(host.trigger(kTouch), IoStatus::ok);
  set(0x00, {1});
  machine.session.run_until([&] { return !results().empty(); }, 20 * soc::kSecond);
  constexpr u8 kAlwaysReports = 0x64;  // adds short reports, which fit where touches no longer do
  set(kAlwaysReports, {1});
  machine.touch->scan([](double) { return std::vector<soc::Finger>{{10, 15}}; });
  host.sleep_for(15 * soc::kSecond);
  machine.session.run_for(8 * soc::kSecond);
  machine.skin.reflectance = 0;
  machine.session.run_for(8 * soc::kSecond);
  constexpr u8 kUndecided = 255;
  auto decided = results();
  std::erase_if(decided, [](const Result& result) { return result.is_on == kUndecided; });
  EXPECT_EQ(decided.back().is_on, 0);
}

TEST_P(SkinContactOfEachGeneration, ReportDescriptorDeclaresTheSizeOfTheLongestReport) {
  const Bytes& reports = host.devices.at(kFerrane).report_descriptor;
  const std::size_t bits = 8 * (GetParam().snapshot_size - 1);
  const Bytes wanted{0x85, GetParam().snapshot, 0x76, static_cast<u8>(bits), static_cast<u8>(bits >> 8)};
  EXPECT_FALSE(std::ranges::search(reports, wanted).empty());
}

// The front end measures the skin contact and the heart rate at the same time, each at its own rate.
TEST_P(SkinContactOfEachGeneration, IsDetectedWhileTheHeartRateIsMeasured) {
  constexpr u8 kBeats = 6;
  EXPECT_EQ(host.set(kTelurix, 0x00, {kBeats}).status, IoStatus::ok);
  machine.session.run_for(3 * soc::kSecond);
  set(0x00, {1});
  host::HeartRateMeter meter;
  host.on_report = [&](const host::SensingReport& report) {
    if (const auto beat = host::heart_beat(report)) meter.add(*beat);
  };
  machine.session.run_until([&] { return !results().empty(); }, 20 * soc::kSecond);
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}}));
  EXPECT_NEAR(meter.beats_per_minute(), 60, 1);

  EXPECT_EQ(host.set(kTelurix, 0x00, {0}).status, IoStatus::ok);
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_EQ(get(0x00), Bytes{1}) << "the skin is still watched";
  EXPECT_EQ(results().size(), 1u);
  machine.skin.reflectance = 0;
  machine.session.run_for(5 * soc::kSecond);
  EXPECT_EQ(results().size(), 2u);
}

// In sunlight, gain control selects low gains for both measurements. It must adjust both again in normal light.
TEST_P(SkinContactOfEachGeneration, ContinuesWithTheHeartRateAfterSunlight) {
  constexpr u8 kContinuous = 1;
  machine.skin.reflectance = 0.05;
  machine.skin.infrared = 20;
  machine.skin.daylight = 3;
  EXPECT_EQ(host.set(kTelurix, 0x00, {kContinuous}).status, IoStatus::ok);
  set(0x00, {1});
  machine.session.run_for(10 * soc::kSecond);
  machine.skin.daylight = soc::Skin{}.daylight;
  host::HeartRate last{};
  host.on_report = [&](const host::SensingReport& report) {
    if (const auto rate = host::heart_rate(report)) last = *rate;
  };
  machine.session.run_for(35 * soc::kSecond);
  EXPECT_EQ(results(), (std::vector<Result>{{1, kNoReason}}));
  EXPECT_NEAR(last.beats_per_minute, 60, 3);
  EXPECT_GT(last.confidence, 0.1);
}

// Between the end of the contact and the end of the mode, the firmware may measure the skin once more.
TEST_P(SkinContactOfEachGeneration, ReportsItsEndOnlyOnceDuringContinuousHeartRate) {
  constexpr u8 kContinuous = 1;
  EXPECT_EQ(host.set(kTelurix, 0x00, {kContinuous}).status, IoStatus::ok);
  set(0x00, {1});
  machine.session.run_for(16 * soc::kSecond);
  machine.skin.reflectance = 0;
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_EQ(results(),
            (std::vector<Result>{{1, kNoReason}, {0, kLightLevelDropped, ContactDetector::kMonitoring}}));
}

TEST_F(SkinContact, DeviceRejectsInvalidSettings) {
  const Bytes limits{0, 1, 0, 0, 0, 2, 0, 0, 1, 2, 3, 4, 0, 2, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 1, 0, 0};
  Bytes equal_windows = limits;
  equal_windows[17] = 2;
  const struct {
    u8 report;
    Bytes data;
    IoStatus status;
    Bytes then;
  } kCases[] = {
      {0x00, {2}, IoStatus::bad_argument, {0}},
      {0x60, {1, 5}, IoStatus::error, {1, 0}},
      {0x65, {1, 0, 0}, IoStatus::error, {0, 0, 0}},
      {0x65, {1, 100, 0}, IoStatus::ok, {1, 100, 0}},
      {0x61, {3}, IoStatus::error, {0}},
      {0x6A, {2}, IoStatus::ok, {2}},
      {0x6A, {3}, IoStatus::ok, {0}},
      {0xE0, equal_windows, IoStatus::error, Bytes(28)},
      {0xE0, limits, IoStatus::ok, limits},
  };
  for (const auto& [report, data, status, then] : kCases) {
    set(report, data, status);
    EXPECT_EQ(get(report), then) << std::hex << int{report};
  }
}

// Gain control also measures lights that no algorithm uses at the moment. This keeps their currents and gains up to
// date, so that algorithms can use these lights at once.
TEST_P(SkinContactOfEachGeneration, GainControlAlsoMeasuresLightsThatNoAlgorithmUses) {
  EXPECT_EQ(host.set(kTelurix, 0x00, {7}).status, IoStatus::ok);
  tune_regularly(2, 1);
  machine.session.run_for(3 * soc::kSecond);
  constexpr u8 kSlowGainControl = 8;
  EXPECT_EQ(host.set(kTelurix, 0x00, {kSlowGainControl}).status, IoStatus::ok) << "at another rate";
  machine.session.run_for(3 * soc::kSecond);
  const Bytes told = tunings();
  EXPECT_GE(told.size(), 4u);
  for (std::size_t i = 0; i < told.size(); ++i) EXPECT_EQ(told[i], i % 2 ? kTuningEnds : kTuningBegins);
}

// In direct mode, the host controls the front end itself, and all algorithms stop. They start again when the host ends
// direct mode.
TEST_P(SkinContactOfEachGeneration, DetectionResumesAfterDirectControlByTheHost) {
  constexpr u8 kMode = 0x00, kDirect = 0x30, kMeasures = 0x32, kFrames = 0x05;
  const auto drive = [&](u8 report, u8 on) {
    EXPECT_EQ(host.set(kOptical, report, {on}).status, IoStatus::ok);
    machine.session.run_for(200 * soc::kMillisecond);
  };
  EXPECT_EQ(host.set(kTelurix, kMode, {7}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kFrames, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok);
  for (const soc::Time measured :
       {soc::kSecond, 2 * soc::kMillisecond}) {  // after the shorter time, the front end is still switching
    set(kMode, {1});
    machine.session.run_for(measured);
    drive(kDirect, 1);
    drive(kMeasures, 0);
    drive(kDirect, 0);
    machine.session.run_for(soc::kSecond);
    host.reports.clear();
    machine.session.run_for(soc::kSecond);
    EXPECT_EQ(get(kMode), Bytes{1});
    EXPECT_EQ(host.get(kTelurix, kMode).data, Bytes{7});
    EXPECT_GT(std::ranges::count(host.reports, kOptical, &host::SensingReport::interface), 50);
    set(kMode, {0});
    machine.session.run_for(soc::kSecond);
    EXPECT_EQ(get(kMode), Bytes{0});
  }
}

// In direct mode, the host controls the front end itself. When this ends, two mode changes are pending: first that of
// the skin contact, which no longer needs light, then that of the heart rate, which must continue.
TEST_P(SkinContactOfEachGeneration, HeartRateContinuesAfterDirectControlByTheHost) {
  constexpr u8 kMode = 0x00, kDirect = 0x30, kMeasures = 0x32, kFrames = 0x05, kBandPass = 7;
  EXPECT_EQ(host.set(kTelurix, kMode, {kBandPass}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kFrames, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok);
  set(kMode, {1});
  machine.session.run_for(soc::kSecond);
  set(kMode, {0});
  for (const auto& [report, on] : {std::pair{kDirect, 1}, {kMeasures, 0}, {kDirect, 0}}) {
    EXPECT_EQ(host.set(kOptical, report, {static_cast<u8>(on)}).status, IoStatus::ok);
    machine.session.run_for(200 * soc::kMillisecond);
  }
  host.reports.clear();
  machine.session.run_for(soc::kSecond);
  EXPECT_GT(std::ranges::count(host.reports, kOptical, &host::SensingReport::interface), 50);
  EXPECT_EQ(host.set(kTelurix, kMode, {0}).status, IoStatus::ok);
}

// Gain control notifies the system management controller when an episode (see tune_regularly()) begins or ends, even if
// the controller did not answer an earlier message.
TEST_P(SkinContactOfEachGeneration, NotifiesTheSystemControllerOfNewEventsAfterAMissingAnswer) {
  std::vector<u64>& words = machine.management_words;
  const auto hear = [&](u32 count) {
    machine.session.run_until([&] { return words.size() >= count; }, 5 * soc::kSecond);
  };
  EXPECT_EQ(host.set(kTelurix, 0x00, {7}).status, IoStatus::ok);
  tune_regularly(1, 1);
  words.clear();
  for (u32 unanswered = 0; unanswered < 3; ++unanswered) {
    hear(unanswered);
    machine.management_answers = false;
    hear(unanswered + 1);
    machine.management_answers = true;
  }
  hear(6);
  EXPECT_EQ(words, (std::vector<u64>{kLit, kDark, kLit, kDark, kLit, kDark}));
}

// If only the image restarts during an episode, the system management controller must learn that the episode is over.
TEST_P(SkinContactOfEachGeneration, ManagementControllerIsNotifiedWhenOnlyTheImageRestarts) {
  EXPECT_EQ(host.set(kTelurix, 0x00, {7}).status, IoStatus::ok);
  tune_regularly(1, 100);
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_EQ(machine.management_words.back(), kLit);
  host.reset_connection();
  machine.session.boot();
  machine.session.run_until([&] { return host.devices.contains(kOptical); });
  machine.session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(machine.management_words.back(), kDark);
}

// After gain control's last episode, no later message would tell the system management controller that the episode has
// ended. The firmware must therefore repeat the message about the end if it was lost, and send it later if the host had
// disabled such messages.
TEST_P(SkinContactOfEachGeneration, ManagementControllerIsNotifiedWhenGainControlEnds) {
  constexpr u8 kSilence = 0x2A, kBandPass = 7;
  std::vector<u64>& words = machine.management_words;
  const auto measure = [&](u8 heart_rate) {
    EXPECT_EQ(host.set(kTelurix, 0x00, {heart_rate}).status, IoStatus::ok);
    machine.session.run_for(2 * soc::kSecond);
  };
  tune_regularly(1, 100);
  words.clear();
  measure(kBandPass);
  EXPECT_EQ(words, std::vector{kLit});
  machine.management_answers = false;
  measure(0);
  machine.management_answers = true;
  words.clear();
  machine.session.run_for(20 * soc::kSecond);
  EXPECT_EQ(words, std::vector{kDark});

  measure(kBandPass);
  EXPECT_EQ(host.set(kOptical, kSilence, {0, 1}).status, IoStatus::ok);
  measure(0);
  words.clear();
  EXPECT_EQ(host.set(kOptical, kSilence, {0, 0}).status, IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(words, std::vector{kDark});
}

// When the heart rate measurement ends, gain control also stops, and no longer requests light and motion samples.
TEST_P(SkinContactOfEachGeneration, GainControlStopsWithTheHeartRate) {
  constexpr u8 kBandPass = 7;
  EXPECT_EQ(host.set(kTelurix, 0x00, {kBandPass}).status, IoStatus::ok);
  tune_regularly(1, 100);
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_NE(machine.always_on.sample_period(), 0u);
  u64 last_word = 0;  // the controller's latest message when the host receives the report
  host.on_report = [&](const host::SensingReport& report) {
    if (report.interface == kOptical && report.bytes[0] == kTuningEnds)
      last_word = machine.management_words.back();
  };
  EXPECT_EQ(host.set(kTelurix, 0x00, {0}).status, IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(tunings(), (Bytes{kTuningBegins, kTuningEnds}));
  EXPECT_EQ(last_word, kDark);
  EXPECT_EQ(machine.always_on.sample_period(), 0u);
  constexpr u8 kMeasures = 0x32;
  EXPECT_EQ(host.get(kOptical, kMeasures).data, Bytes{0}) << "the front end rests, too";
}

// Frames that the host replays to test an algorithm can start an episode, too. After the test, there may be no further
// frame with which the episode could end.
TEST_P(SkinContactOfEachGeneration, GainControlStartedByReplayedFramesEndsWithTheReplay) {
  constexpr u8 kFrames = 0x05, kTest = 0x22, kReplay = 0x23, kBandPass = 7, kBandPassTest = 5;
  EXPECT_EQ(host.set(kOptical, kFrames, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok);
  for (const u8 mode : {kBandPass, u8{0}}) {
    EXPECT_EQ(host.set(kTelurix, 0x00, {mode}).status, IoStatus::ok);
    machine.session.run_for(300 * soc::kMillisecond);
  }
  const auto frame = std::ranges::find_if(host.reports.rbegin(), host.reports.rend(), [](const auto& report) {
    return report.interface == kOptical && report.bytes[0] >= 0x50 && report.bytes[0] <= 0x58;
  });
  ASSERT_NE(frame, host.reports.rend());
  const Bytes recorded = frame->bytes;
  tune_regularly(1, 100);
  EXPECT_EQ(host.set(kOptical, kTest, {1, kBandPassTest}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kReplay, recorded).status, IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(tunings(), Bytes{kTuningBegins});
  EXPECT_NE(machine.always_on.sample_period(), 0u);
  EXPECT_EQ(host.set(kOptical, kTest, {0, 0}).status, IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(tunings(), (Bytes{kTuningBegins, kTuningEnds}));
  EXPECT_EQ(machine.always_on.sample_period(), 0u);
}

TEST_P(SkinContactOfEachGeneration, NotifiesAWakingHostThatGainControlHasEnded) {
  constexpr u8 kFrames = 0x05, kBeats = 6, kMotion = 0x21;
  EXPECT_EQ(host.set(kTelurix, 0x00, {kBeats}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kFrames, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok);
  tune_regularly(100, 4);
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_EQ(tunings(), Bytes{kTuningBegins});
  EXPECT_EQ(host.set(kOptical, kMotion, {0, 1, 0, 1}).status, IoStatus::ok) << "they leave no room";
  host.sleep_for(5 * soc::kSecond);
  machine.session.run_for(5100 * soc::kMillisecond);
  EXPECT_EQ(tunings(), (Bytes{kTuningBegins, kTuningEnds}));
}

TEST_P(SkinContactOfEachGeneration, GainControlWaitsUntilTheWristIsStill) {
  constexpr u8 kMode = 0xC0, kStillness = 0xC1, kWhenStill = 1, kContinuous = 1, kBandPass = 7;
  bool moves = true;
  machine.always_on.acceleration = [&](double seconds) {
    return host::AlwaysOnProcessor::Acceleration{moves ? 0.5 * std::sin(10 * seconds) : 0, 0, 1};
  };
  const Bytes three_windows{0, 4, 0, 0, 3, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0};
  EXPECT_EQ(host.set(kOptical, kStillness, three_windows).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kMode, {kWhenStill}).status, IoStatus::ok);
  const auto begins_within = [this](soc::Time time) {
    host.reports.clear();
    machine.session.run_for(time);
    return std::ranges::any_of(host.reports, [](const host::SensingReport& report) {
      return report.interface == kOptical && report.bytes[0] == kTuningBegins;
    });
  };
  const auto expect_waiting = [&](CommInterface device, u8 mode) {
    SCOPED_TRACE(testing::Message() << "device " << int{device} << ", mode " << int{mode});
    moves = true;
    EXPECT_EQ(host.set(device, 0x00, {mode}).status, IoStatus::ok);
    EXPECT_FALSE(begins_within(15 * soc::kSecond));
    moves = false;
    EXPECT_TRUE(begins_within(15 * soc::kSecond));
  };
  for (const u8 mode : {kBandPass, kContinuous, kBandPass}) expect_waiting(kTelurix, mode);

  // The first generation's slow measurements can also run without the heart rate.
  if (!host.devices.contains(kVandrel)) return;
  constexpr u8 kClient = 0xC6, kForSlowMeasurements = 4;
  EXPECT_EQ(host.set(kTelurix, 0x00, {0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kOptical, kClient, {kForSlowMeasurements}).status, IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  expect_waiting(kVandrel, 1);
}

// To detect skin, the firmware compares how the skin reflects eight lights. Each light needs its own slot in the front
// end's sequence, even during the slow measurements, which use the same sequence.
TEST_F(SkinContact, MeasuresAllEightLightsDespiteOtherMeasurements) {
  constexpr u8 kReportModes = 0x60, kAlways = 1, kLights = 0x91;
  constexpr u32 kFirstSet = 19, kSetSize = 55, kCurrents = 19;
  set(kReportModes, {0, kAlways});
  EXPECT_EQ(host.set(kVandrel, 0x00, {1}).status, IoStatus::ok);
  set(0x00, {1});
  machine.session.run_for(7 * soc::kSecond);
  const auto last = std::ranges::find_if(host.reports.rbegin(), host.reports.rend(), [](const auto& report) {
    return report.interface == kFerrane && report.bytes[0] == kLights;
  });
  ASSERT_NE(last, host.reports.rend());
  for (u32 i = 0; i < 8; ++i)
    EXPECT_NE(last->bytes.at(kFirstSet + i / 4 * kSetSize + kCurrents + i % 4), 0) << "light " << i;
}

// The host sends how sensitive each photodiode is to each LED, and limits for the comparison of the reflected lights.
// If two lights differ more than that, the watch is not on skin.
TEST_F(SkinContact, EndsIfReflectedLightsDifferFromTheCalibration) {
  constexpr u8 kLimits = 0xE0;
  constexpr s32 kMaxRatio = 384;  // 1.5
  struct [[gnu::packed]] {
    u8 magic = 0xA5, version = 3;
    u16 size = 728;
    float sensitivities[13][4], brightness[13][8];
    u8 reserved[100] = {};
  } calibration;
  static_assert(sizeof calibration == 728);
  for (auto& led : calibration.sensitivities) std::ranges::fill(led, 1000.f);
  for (auto& led : calibration.brightness) std::ranges::fill(led, 1.f);
  const auto calibrate = [&] {
    const u8* const bytes = reinterpret_cast<const u8*>(&calibration);
    EXPECT_EQ(host.set_property(kFerrane, "cal-FrBC", Bytes(bytes, bytes + sizeof calibration)),
              IoStatus::ok);
  };
  const struct {
    s32 ratios[2] = {kMaxRatio, kMaxRatio};
    s8 levels[4] = {};
    s32 windows[4] = {1, 0, 1, 0};
  } limits;
  const u8* const bytes = reinterpret_cast<const u8*>(&limits);
  set(kLimits, Bytes(bytes, bytes + sizeof limits));
  calibrate();
  set(0x00, {1});
  machine.session.run_for(8 * soc::kSecond);
  const Result worn{1, kNoReason};
  EXPECT_EQ(results(), std::vector{worn});
  calibration.sensitivities[9][3] = calibration.sensitivities[11][2] = 250;
  calibrate();
  machine.session.run_for(2 * soc::kSecond);
  ASSERT_EQ(results().size(), 2u);
  EXPECT_EQ(results()[1].is_on, 0);
  EXPECT_EQ(results()[1].reason, ReflectedLightComparison::kLightsDiffer);
}
