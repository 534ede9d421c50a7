// needs: sense/variants/first_generation/skin_contact
#include "sense/variants/first_generation/skin_contact/light_check.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "sense/optical/gain_control/leds.h"
#include "sense/skin_contact/contact/calibration.h"
#include "sense/skin_contact/contact/ferrane.h"

FerraneSettings ferrane_settings;
u32 hw_arbiter_slot_bit(u32, u32) { return 0; }
static u32 tunings;  // number of times that gain control was requested
void agc_client_enable(u32, u32 on) { tunings += on; }
s32 hw_arbiter_led_angle(u32, u32, s32 value) { return value; }

static std::vector<u8> told;  // the state byte of each report
u32 comm_iface_send(u8, const void* report, u32, u32) {
  constexpr u32 kState = 15;
  told.push_back(static_cast<const u8*>(report)[kState]);
  return 0;
}

namespace {
constexpr u8 kNothing = 255, kLightsDiffer = 13;

// There are eight lights to compare, since each of two measurements uses four photodiodes. Frames contain the two
// measurements alternately.
struct ReflectedLightComparison : testing::Test {
  ReflectedLightComparison() {
    light_limits = {.ratio = 1.5f};
    std::memset(contact_calibration, 0, sizeof contact_calibration);
  }
  u8 compare(u32 frames) {
    FrameSection head{};
    FrameContext context{};
    u8 found = kNothing;
    for (u32 i = 0; i < frames; ++i) {
      std::vector<OpticalSample> samples;
      std::vector<u16> codes;
      for (u16 photodiode = 0; photodiode < 4; ++photodiode) {
        const u16 code = static_cast<u16>(96 + 4 * (i % 2) + photodiode);
        codes.push_back(code);
        samples.push_back({.rate = 4,
                           .flags = flags,
                           .current = current,
                           .pair = static_cast<u8>(1 << photodiode),
                           .gain = 12,
                           .value = 1000,
                           .second_value = 1000 + light[code - 96]});
      }
      const u8 code = check.step({head, samples, codes, {}, 0, context});
      if (code != kNothing) found = code;
    }
    return found;
  }
  s32 light[8] = {50'000, 50'000, 50'000, 50'000, 50'000, 50'000, 50'000, 50'000};
  u16 flags = kSampleValid, current = 20;
  ReflectedLightCheck check;
};

TEST_F(ReflectedLightComparison, SkinContactContinuesIfAllColoursAreReflectedEqually) {
  EXPECT_EQ(compare(40), kNothing);
  EXPECT_FLOAT_EQ(check.comparison().set(0).ratios[0], 1);
  EXPECT_FLOAT_EQ(check.comparison().set(1).ratios[1], 1);
}

TEST_F(ReflectedLightComparison, SkinContactEndsIfColoursAreReflectedDifferently) {
  for (const u32 strong : {3, 6}) light[strong] = 100'000;
  EXPECT_EQ(compare(8), kLightsDiffer);
}

// Clipped lights say nothing about colours, but the host can have them compared nevertheless.
TEST_F(ReflectedLightComparison, IgnoresSaturatedMeasurements) {
  for (const u32 strong : {3, 6}) light[strong] = 100'000;
  flags = kSampleClipped;
  EXPECT_EQ(compare(8), kNothing);
  check.tunes_on_request_only = true;
  EXPECT_EQ(compare(8), kLightsDiffer);
}

// Lights that have been out of range for a long time are normally tuned by gain control instead of being compared. If
// the host does not allow this, they are compared in every frame.
TEST_F(ReflectedLightComparison, ComparesOutOfRangeMeasurementsIfGainControlIsOff) {
  for (const u32 strong : {3, 6}) light[strong] = 100'000;
  for (u32 i = 0; i < 4; ++i) light_limits.levels[i] = 2 + i % 2;
  check.tunes_on_request_only = true;
  compare(8);
  for (u32 i = 0; i < 100; ++i) EXPECT_EQ(compare(2), kLightsDiffer) << i;
}

TEST_F(ReflectedLightComparison, GainControlTunesLightsThatStayOutOfRange) {
  constexpr u32 kSecond = 8;  // in frames
  const auto tunes_within = [&](u32 frames) {
    tunings = 0;
    compare(frames);
    return tunings != 0;
  };
  for (u32 i = 0; i < 5; ++i) {
    flags = kSampleClipped;
    EXPECT_FALSE(tunes_within(2 * kSecond)) << "clipped only briefly";
    flags = kSampleValid;
    EXPECT_FALSE(tunes_within(kSecond));
  }
  flags = kSampleClipped;
  EXPECT_TRUE(tunes_within(4 * kSecond));
  flags = kSampleValid;
  compare(10 * kSecond);  // until gain control has finished
  for (u32 i = 0; i < 4; ++i) light_limits.levels[i] = 2 + i % 2;
  EXPECT_FALSE(tunes_within(9 * kSecond));
  EXPECT_TRUE(tunes_within(2 * kSecond));
}

TEST_F(ReflectedLightComparison, SendsOnlyOneReportDuringAGainAdjustment) {
  constexpr u8 kFrames = 40, kTuning = 8;
  ferrane_settings.contact.light_debug_mode = 1;
  told.clear();
  compare(2);
  ASSERT_EQ(told.size(), 2u);
  EXPECT_FALSE(told[1] & kTuning);
  check.is_tuning_requested = true;
  compare(kFrames);
  ASSERT_EQ(told.size(), 3u);
  EXPECT_TRUE(told[2] & kTuning);
  compare(1);
  ASSERT_EQ(told.size(), 4u);
  EXPECT_FALSE(told[3] & kTuning);
  ferrane_settings.contact.light_debug_mode = 0;
}

TEST_F(ReflectedLightComparison, DiscardsEarlierMeasurementsWhenGainControlRestarts) {
  compare(4);
  ASSERT_EQ(check.comparison().set(0).ratios[0], 1);
  check.ferrane_agc_reset();
  current = 30;
  compare(1);
  EXPECT_EQ(check.comparison().set(0).ratios[0], 0) << "already in the first frame";
  compare(39);  // until gain control has finished
  EXPECT_EQ(check.comparison().set(0).ratios[0], 0);
  compare(1);
  EXPECT_EQ(check.comparison().set(0).lights[0].current, 30) << "the light that is measured now";
}

// The calibration contains how sensitive each photodiode is to each LED. If one of them is twice as sensitive as the
// others, twice as much light is expected there, and is not mistaken for another colour.
TEST_F(ReflectedLightComparison, CalibrationCompensatesForUnequalPhotodiodeSensitivity) {
  for (const u32 strong : {3, 6}) light[strong] = 100'000;
  light_limits.calibrated_ratio = 1.5f;
  constexpr u32 kHead = 4, kLedCount = 13, kPhotodiodeCount = 4, kGainCount = 8, kCodeOfGain12 = 3;
  const auto put = [](u32 place, float value) {
    std::memcpy(&contact_calibration[kHead + sizeof value * place], &value, sizeof value);
  };
  for (const u32 led : {9, 11}) {
    for (u32 i = 0; i < kPhotodiodeCount; ++i) put(kPhotodiodeCount * led + i, 1000);
    put(kLedCount * kPhotodiodeCount + kGainCount * led + kCodeOfGain12, 1);
  }
  put(kPhotodiodeCount * 9 + 3, 2000);
  put(kPhotodiodeCount * 11 + 2, 2000);
  EXPECT_EQ(compare(40), kNothing);
  EXPECT_FLOAT_EQ(check.comparison().set(0).ratios[0], 1);
}
}  // namespace
