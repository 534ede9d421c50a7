// needs: sense/variants/first_generation/skin_contact/limits.cpp
// Runs the detector with simulated skin at eight frames per second.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <vector>

#include "sense/skin_contact/contact/contact_detector.h"

namespace {
u32 tunings;
bool is_modulated;

struct Contact : ::testing::Test {
  Contact()
      : detector(settings,
                 {.adjust_gain = [] { ++tunings; }, .modulate = [](bool on) { is_modulated = on; }}) {
    tunings = 0;
    is_modulated = false;
  }

  // Returns the results other than "undecided", and sets `first` to the index of the frame with the first of them.
  std::vector<u8> monitor_contact(u32 frames) {
    std::vector<u8> results;
    for (u32 i = 0; i < frames; ++i, ++number) {
      const float wave = std::sin(0.8f * static_cast<float>(number));
      frame.light.dark = daylight;
      frame.light.lit = daylight + static_cast<s32>(light * (1 + pulse * wave));
      frame.second = {.lit = second_daylight + frame.light.lit - daylight, .dark = second_daylight};
      if (lamp_flickers) frame.second.flicker_lit = frame.light.lit - daylight;
      frame.gain_settles = i < 2 && detector.state() < ContactDetector::kChecking;
      frame.is_modulated = is_modulated && !ignores_modulation;
      detector.step(frame);
      if (detector.result() == ContactDetector::kUndecided) continue;
      results.push_back(detector.result());
      if (results.size() == 1) first = i;
    }
    return results;
  }
  void adjust_led(float divisor) {
    light /= divisor;
    for (ContactChecks::LightSettings* const drive : {&frame.drive, &frame.second_drive})
      drive->current = static_cast<u8>(static_cast<float>(drive->current) / divisor);
  }
  using Results = std::vector<u8>;
  u8 second_reason() const {
    u8 snapshot[2000];
    Writer writer(snapshot);
    detector.write_snapshot(writer, false);
    return snapshot[writer.used() - 1];
  }

  ContactSettings settings;
  ContactDetector detector;
  ContactFrame frame{.content = ContactFrame::kMeasured,
                     .drive = {.current = 50, .gain = 24},
                     .second_content = ContactFrame::kMeasured,
                     .second_drive = {.current = 50, .gain = 24}};
  float light = 2'000'000, pulse = 0.01f;
  s32 daylight = 100'000, second_daylight = 100'000;
  u32 number = 0, first = 0;
  bool lamp_flickers = false, ignores_modulation = false;
};

TEST(ContactFilter, WritesItsLatestLevelsFromOldestToNewest) {
  constexpr u32 kLevels = 8;
  ContactFilter filter(false);
  for (s32 i = 1; i <= 20; ++i) static_cast<void>(filter.add({.lit = 10'000 * i}, false));
  std::vector<u8> state(1000);
  Writer writer(state);
  filter.write_signal(writer, true);
  u32 levels[kLevels];
  std::memcpy(levels, state.data() + state.size() - writer.free_space().size() - sizeof levels,
              sizeof levels);
  EXPECT_EQ(std::adjacent_find(std::begin(levels), std::end(levels), std::greater_equal{}), std::end(levels));
}
}  // namespace

TEST_F(Contact, IsReportedUntilTheWatchIsTakenOff) {
  EXPECT_EQ(monitor_contact(20), Results{}) << "nobody has asked";
  detector.arm();
  EXPECT_EQ(monitor_contact(600), Results{ContactDetector::kOnSkin});
  EXPECT_NEAR(first, 40, 5);
  EXPECT_EQ(detector.state(), ContactDetector::kLongTermMonitoring);
  light = 300'000;  // the watch is taken off
  EXPECT_EQ(monitor_contact(5), Results{ContactDetector::kOffSkin});
  EXPECT_EQ(detector.reason(), kLightLevelDropped);
  EXPECT_EQ(monitor_contact(100), Results{});
}

// A restart of the chip ends the detection, even just before it would have detected contact.
TEST_F(Contact, DetectionEndsWhenTheOpticalChipRestarts) {
  detector.arm();
  monitor_contact(100);
  const u32 frames = first;
  detector.arm();
  EXPECT_EQ(monitor_contact(frames), Results{});
  frame.content = ContactFrame::kSettingsChanged;
  EXPECT_EQ(monitor_contact(1), Results{ContactDetector::kOffSkin});
  detector.abort();
  frame.content = ContactFrame::kMeasured;
  EXPECT_EQ(monitor_contact(100), Results{});
}

TEST_F(Contact, IsNotDetectedWithoutSkin) {
  const struct {
    const char* what;
    float light, pulse;
    s32 daylight;
    u8 reason;
  } kCases[] = {
      {"a table", 2'000'000, 0, 100'000, kTooLittleVariation},
      {"the air", 100'000, 0.01f, 100'000, kSignalImplausibleAfterGainChange},
  };
  for (const auto& [what, light, pulse, daylight, reason] : kCases) {
    this->light = light;
    this->pulse = pulse;
    this->daylight = daylight;
    detector.arm();
    EXPECT_EQ(monitor_contact(200), Results{ContactDetector::kOffSkin}) << what;
    EXPECT_EQ(detector.reason(), reason) << what;
  }
}

TEST_F(Contact, EndsIfDaylightSaturatesThePhotodiodes) {
  detector.arm();
  monitor_contact(100);
  daylight = 6'300'000;
  EXPECT_EQ(monitor_contact(60), Results{ContactDetector::kOffSkin});
  EXPECT_EQ(detector.reason(), kSaturated);
}

// Short periods of sunlight are tolerated, regardless of their number.
TEST_F(Contact, SurvivesShortPeriodsOfDaylight) {
  detector.arm();
  monitor_contact(100);
  for (u32 i = 0; i < 5; ++i) {
    daylight = 6'300'000;
    EXPECT_EQ(monitor_contact(10), Results{}) << i;
    daylight = 100'000;
    EXPECT_EQ(monitor_contact(50), Results{}) << i;
  }
}

TEST_F(Contact, ContinuesWhileTheSecondPhotodiodeDetectsSkin) {
  detector.arm();
  monitor_contact(100);
  EXPECT_EQ(second_reason(), 10) << "not measured";
  settings.uses_second_photodiode = 1;
  detector.arm();
  monitor_contact(100);
  daylight = 6'300'000;
  EXPECT_EQ(monitor_contact(200), Results{});
  EXPECT_EQ(second_reason(), kNoReason);
  second_daylight = daylight;
  EXPECT_EQ(monitor_contact(20), Results{ContactDetector::kOffSkin});
  EXPECT_EQ(detector.reason(), kSaturated);
}

// After an adjustment of the LED, the detector compares the light with that of the first frame that is not too bright.
TEST_F(Contact, ContinuesIfSunlightFollowsAnAdjustmentOfTheLed) {
  detector.arm();
  EXPECT_EQ(monitor_contact(100), Results{ContactDetector::kOnSkin});
  detector.is_tuning_requested = true;
  monitor_contact(1);
  ASSERT_EQ(detector.state(), ContactDetector::kSettling);
  monitor_contact(3);
  ASSERT_EQ(detector.state(), ContactDetector::kMonitoring);
  light /= 3;
  daylight = 6'300'000;
  EXPECT_EQ(monitor_contact(1), Results{});
  daylight = 100'000;
  EXPECT_EQ(monitor_contact(100), Results{});
}

// Gain control dims the LED while the light is too bright. Then the sunlight fades.
TEST_F(Contact, ContinuesIfGainControlDimsTheLedInSunlight) {
  for (const bool has_second : {false, true}) {
    settings.uses_second_photodiode = has_second;
    detector.arm();
    EXPECT_EQ(monitor_contact(100), Results{ContactDetector::kOnSkin});
    daylight = 6'300'000;
    monitor_contact(5);
    adjust_led(3);
    EXPECT_EQ(monitor_contact(5), Results{}) << has_second;
    EXPECT_EQ(second_reason() == kNoReason, has_second);
    daylight = 100'000;
    EXPECT_EQ(monitor_contact(100), Results{}) << has_second;
    adjust_led(1 / 3.f);
  }
}

// The host can prevent that the detector waits for gain control. The light must not be compared with its previous level
// even then, and is only checked against the LED's current when the LED no longer changes.
TEST_F(Contact, ContinuesAfterAnAdjustmentForWhichItDoesNotWait) {
  detector.arm();
  EXPECT_EQ(monitor_contact(100), Results{ContactDetector::kOnSkin});
  detector.keeps_undecided_result = true;
  frame.gain_settles = true;
  const ContactLightLevels usual = frame.light;
  for (const s32 lit : {usual.lit, usual.dark, usual.dark}) {
    frame.light.lit = lit;
    detector.step(frame);
    EXPECT_EQ(detector.result(), ContactDetector::kUndecided);
  }
  adjust_led(3);
  EXPECT_EQ(monitor_contact(100), Results{});
}

// Daylight reaches only the first photodiode, and has done so since the detection began.
TEST_F(Contact, SecondPhotodiodeKeepsAContactThatBeginsInDaylight) {
  settings.uses_second_photodiode = 1;
  daylight = 6'300'000;
  detector.arm();
  EXPECT_EQ(monitor_contact(200), Results{ContactDetector::kOnSkin});
}

// The light only varies because a lamp in the room flickers. If the first photodiode detects that, the host receives
// the reason kLampFlicker. For the second photodiode, hosts expect kTooLittleVariation instead.
TEST_F(Contact, SecondPhotodiodeReportsLedLightAsTooLittleVariation) {
  settings.uses_second_photodiode = 1;
  detector.arm();
  monitor_contact(100);
  daylight = 6'300'000;
  pulse = 1e-4f;
  lamp_flickers = true;
  monitor_contact(100);
  EXPECT_EQ(second_reason(), kTooLittleVariation);
}

TEST_F(Contact, ReportsSaturationOfTheSecondPhotodiodeAfter12Frames) {
  settings.uses_second_photodiode = 1;
  detector.arm();
  monitor_contact(100);
  daylight = 6'300'000;
  for (const auto& [frames, reason] : {std::pair{11u, u8{kNoReason}}, {12u, u8{kSaturated}}}) {
    second_daylight = daylight;
    monitor_contact(frames);
    second_daylight = 100'000;
    monitor_contact(1);
    EXPECT_EQ(second_reason(), reason) << frames;
  }
}

// The host disables modulated light while the detector uses it. The detector must still switch back to plain light.
TEST_F(Contact, HostCanDisableModulatedLightDuringDetection) {
  settings.checks_modulated = 1;
  detector.arm();
  monitor_contact(100);
  EXPECT_TRUE(is_modulated);
  settings.checks_modulated = 0;
  monitor_contact(200);
  EXPECT_FALSE(is_modulated);
}

TEST_F(Contact, IsDetectedEvenIfTheChipDoesNotModulateTheLight) {
  settings.checks_modulated = 1;
  ignores_modulation = true;
  detector.arm();
  EXPECT_EQ(monitor_contact(100), Results{ContactDetector::kOnSkin});
}

TEST_F(Contact, AdjustsTheGainOnceBeforeReportingNoContact) {
  detector.arm();
  monitor_contact(100);
  light = 4'000'000;
  EXPECT_EQ(monitor_contact(100), Results{});
  EXPECT_EQ(tunings, 1u);
  EXPECT_EQ(monitor_contact(100), Results{ContactDetector::kOffSkin});
  EXPECT_EQ(detector.reason(), kSignalOutOfRange);
}

TEST_F(Contact, AdjustsTheGainOnceBeforeDaylightEndsIt) {
  detector.arm();
  monitor_contact(100);
  // Together with the LED's light, this exceeds the limit without saturating the photodiode.
  daylight = 5'000'000;
  EXPECT_EQ(monitor_contact(30), Results{});
  EXPECT_EQ(tunings, 1u);
  EXPECT_EQ(monitor_contact(100), Results{ContactDetector::kOffSkin});
  EXPECT_EQ(detector.reason(), kTooBright);
  EXPECT_EQ(tunings, 1u);
}

TEST_F(Contact, ChangedLightDoesNotEndADetectionForcedByTheHost) {
  settings.force = ContactSettings::kAlways;
  detector.arm();
  monitor_contact(100);
  light = 4'000'000;
  EXPECT_EQ(monitor_contact(1000), Results{});
  EXPECT_GE(tunings, 5u);
}

// The detection begins again while the gain is still being adjusted.
TEST_F(Contact, RestartedDetectionWaitsForANewGainAdjustment) {
  detector.arm();
  monitor_contact(1);
  detector.arm();
  frame.gain_settles = false;
  detector.step(frame);
  EXPECT_EQ(detector.state(), ContactDetector::kSettling);
}

TEST_F(Contact, CountsFailedGainAdjustments) {
  const auto settle_for = [&](u32 frames) {
    detector.arm();
    for (u32 i = 0; i < frames + 5; ++i) {
      frame.light = {.lit = 2'000'000, .dark = 100'000};
      frame.gain_settles = i < frames;
      detector.step(frame);
    }
  };
  settle_for(10);
  EXPECT_EQ(detector.counters.unsettled + detector.counters.slow, 0u);
  settle_for(100);
  EXPECT_EQ(detector.counters.slow, 1u);
  settle_for(0);
  EXPECT_EQ(detector.counters.unsettled, 1u);
}

TEST_F(Contact, DetectionEndsAfterTheConfiguredNumberOfFrames) {
  settings.cycles = 1;
  settings.cycle_frames = 100;
  detector.arm();
  EXPECT_EQ(monitor_contact(50), Results{ContactDetector::kOnSkin});
  const u32 watched = 50 - first - 1;
  EXPECT_EQ(monitor_contact(settings.cycle_frames - watched - 1), Results{});
  EXPECT_EQ(monitor_contact(1), Results{ContactDetector::kOffSkin});
  EXPECT_EQ(detector.reason(), kCycleEnded);
}
