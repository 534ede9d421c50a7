// needs: sense/optical/gain_control sense/variants/first_generation/optical/gain_generation.cpp
#include "sense/optical/gain_control/gain_control.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <numbers>
#include <set>

#include "sense/optical/algorithm.h"
#include "sense/optical/gain_control/model.h"
#include "sense/optical/settings.h"
#include "sense/platform/timebase.h"
#include "sense/variants/first_generation/optical/measurements.h"
#include "sense/variants/first_generation/optical/scan_patterns.h"

OpticalSettings optical_settings;

namespace {
// Simulates skin under the LED of a measurement, as seen by one group of photodiodes.
struct Skin {
  double reflectance, daylight;
  u16 rate = 256;
  u8 current = 0, gain = 0;

  OpticalSample measure() const {
    const double amplification = agc_gain_from_code(gain);
    const auto value = [&](double light) {
      return static_cast<s32>(std::min(light * 1'500'000 * amplification, 8'388'607.0));
    };
    const s32 lit = value(daylight + reflectance * current / 255.0);
    return {.rate = rate,
            .flags = lit == 8'388'607 ? kSampleUnreliable : kSampleValid,
            .current = current,
            .gain = static_cast<u8>(amplification),
            .type = 2,
            .value = value(daylight),
            .second_value = lit};
  }
};
Skin* skin;
u32 reports;
u16 reported_time;  // in milliseconds
}  // namespace

u32 hw_arbiter_slot_flag(u32, u32 current) {
  skin->current = static_cast<u8>(current);
  return 0;
}
u32 hw_arbiter_set_gain(u32, u32, u32 code) {
  skin->gain = static_cast<u8>(code);
  return 0;
}
void optical_report_send(const void* report, u32) {
  constexpr u32 kMilliseconds = 14;
  ++reports;
  std::memcpy(&reported_time, static_cast<const u8*>(report) + kMilliseconds, sizeof reported_time);
}

namespace {
void settle(u16 code) {
  reports = 0;
  for (u32 frames = 0; !reports && frames < 1000; ++frames) {
    const OpticalSample sample = skin->measure();
    agc_step({&sample, 1}, {&code, 1}, 0);
  }
  EXPECT_EQ(reports, 1u);
}

// Measures frames whose samples have these flags, whatever the light.
void measure_with_flags(u16 code, u32 frames, u16 flags) {
  for (u32 i = 0; i < frames; ++i) {
    OpticalSample sample = skin->measure();
    sample.flags = flags;
    agc_step({&sample, 1}, {&code, 1}, 0);
  }
}

// Tests all kinds of skin and levels of daylight, including those that saturate the photodiodes before the first
// adjustment.
TEST(GainControl, FindsTheHighestUsableLight) {
  constexpr u16 kCode = sample_code(2, 1);
  for (const double reflectance : {0.05, 0.25, 0.5, 0.9}) {
    for (const double daylight : {0.0, 0.02, 0.225, 0.5, 1.0, 2.0, 3.0}) {
      SCOPED_TRACE(testing::Message() << reflectance << " in daylight of " << daylight);
      Skin case_{reflectance, daylight};
      skin = &case_;
      reports = 0;
      agc_client_enable(kAgcVandrelClient, 1);
      u32 frames = 0;
      for (; !reports && frames < 1000; ++frames) {
        const OpticalSample sample = case_.measure();
        agc_step({&sample, 1}, {&kCode, 1}, 0);
      }
      EXPECT_LT(frames, 256u) << "within a second";
      EXPECT_NEAR(reported_time, frames * 1000 / 256, 4);
      const OpticalSample sample = case_.measure();
      const double lit = sample.second_value, light = lit - sample.value;
      EXPECT_LT(lit, 8'388'607);
      EXPECT_LT(light, 0.5 * kPhotodiodeRange);
      EXPECT_TRUE(light > 0.4 * kPhotodiodeRange || case_.current == 255) << light;
      agc_client_enable(kAgcVandrelClient, 0);
    }
  }
}

// LEDs need most of the front end's energy. Skin that reflects much light shows the pulse clearly with little of it.
TEST(GainControl, DimsTheLedIfThePulseStaysClear) {
  constexpr u16 kCode = sample_code(2, 1);
  constexpr struct {
    double reflectance, daylight;
    u8 min_current, highest_current;
  } kCases[] = {{0.9, 0, 14, 14},
                {0.5, 0.02, 15, 40},
                {0.1, 0.02, 80, 200},
                {0.5, 0.5, 60, 150},
                {0.05, 0.5, 255, 255}};
  for (const auto& [reflectance, daylight, least, highest] : kCases) {
    SCOPED_TRACE(testing::Message() << reflectance << " in daylight of " << daylight);
    Skin case_{reflectance, daylight};
    skin = &case_;
    agc_client_enable(kAgcTachogramClient, 1);
    settle(kCode);
    EXPECT_GE(case_.current, least);
    EXPECT_LE(case_.current, highest);
    agc_client_enable(kAgcTachogramClient, 0);
  }
}

// The chip may report saturation although the samples' values are below their maximum. Gain control must then finish,
// too.
TEST(GainControl, FinishesEvenIfTheChipReportsSaturation) {
  constexpr u32 kTachogram = 3;
  constexpr u16 kCode = sample_code(2, 1);
  Skin case_{0.5, 0.02};
  skin = &case_;
  reports = 0;
  agc_client_enable(kTachogram, 1);
  for (u32 frames = 0; frames < 3000; ++frames) {
    OpticalSample sample = case_.measure();
    sample.flags = kSampleSaturated;
    agc_step({&sample, 1}, {&kCode, 1}, 0);
  }
  EXPECT_EQ(reports, 1u);
  agc_client_enable(kTachogram, 0);
}

// While the watch is not worn, hardly any light returns, so gain control selects a high gain. This gain saturates the
// photodiodes when the watch is put on. Sunlight can saturate them, too.
TEST(GainControl, AdjustsAgainAfterSaturation) {
  constexpr u32 kTachogram = 3;
  constexpr u16 kCode = sample_code(2, 1);
  Skin case_{0.001, 0.02};
  skin = &case_;
  const auto measure_for = [&](u32 frames) {
    OpticalSample sample;
    for (u32 i = 0; i < frames; ++i) {
      sample = case_.measure();
      agc_step({&sample, 1}, {&kCode, 1}, 0);
    }
    return sample.second_value;
  };
  agc_client_enable(kTachogram, 1);
  measure_for(512);
  case_.reflectance = 0.5;
  EXPECT_EQ(measure_for(1), 8'388'607);
  EXPECT_LT(measure_for(512), 0.8 * kPhotodiodeRange);
  case_.daylight = 2;
  EXPECT_EQ(measure_for(1), 8'388'607);
  EXPECT_LT(measure_for(512), 0.8 * kPhotodiodeRange);
  agc_client_enable(kTachogram, 0);
}

TEST(GainControl, AdjustsAgainAfterStrongLight) {
  constexpr u16 kCode = sample_code(2, 1);
  constexpr double kNormalLight = 0.02;
  Skin case_{0.1, kNormalLight};
  skin = &case_;
  const auto measure_for = [&](double seconds) {
    for (u32 i = 0; i < seconds * case_.rate; ++i) {
      const OpticalSample sample = case_.measure();
      agc_step({&sample, 1}, {&kCode, 1}, 0);
    }
  };
  agc_client_enable(kAgcTachogramClient, 1);
  measure_for(2);
  const u8 current = case_.current, gain = case_.gain;
  // After the shorter time, the adjustment to the light has just ended.
  for (const double seconds : {4.0, 1.5}) {
    SCOPED_TRACE(seconds);
    case_.daylight = 1;
    measure_for(seconds);
    EXPECT_NE(case_.gain, gain);
    case_.daylight = kNormalLight;
    measure_for(32);
    EXPECT_EQ(case_.current, current);
    EXPECT_EQ(case_.gain, gain);
  }
  agc_client_enable(kAgcTachogramClient, 0);
}

// Faulty samples do not show how much light there is.
TEST(GainControl, AdjustsOnlyOnceInConstantLight) {
  constexpr u16 kCode = sample_code(22, 1);
  for (const double reflectance : {0.0, 0.05, 0.5})
    for (const double daylight : {0.02, 0.35, 1.0, 3.0})
      for (const u16 flags : {kSampleValid, kSampleSaturated}) {
        SCOPED_TRACE(testing::Message()
                     << reflectance << " in daylight of " << daylight << ", flags " << flags);
        Skin case_{reflectance, daylight, 8};
        skin = &case_;
        reports = 0;
        agc_client_enable(kAgcContactClient, 1);
        measure_with_flags(kCode, 60u * case_.rate, flags);
        EXPECT_EQ(reports, 1u);
        agc_client_enable(kAgcContactClient, 0);
      }
}

TEST(GainControl, KeepsLedCurrentAndGainWhileSamplesAreFaulty) {
  constexpr u16 kCode = sample_code(23, 0);
  for (const u32 frames_in_the_shade : {20, 21}) {
    Skin case_{0.3, 1, 8};
    skin = &case_;
    agc_client_enable(kAgcContinuousHeartRateClient, 1);
    settle(kCode);
    case_.daylight = 0.02;
    measure_with_flags(kCode, frames_in_the_shade, kSampleValid);
    const u8 current = case_.current, gain = case_.gain;
    measure_with_flags(kCode, 60u * case_.rate, kSampleUnreliable);
    EXPECT_EQ(case_.current, current);
    EXPECT_EQ(case_.gain, gain);
    agc_client_enable(kAgcContinuousHeartRateClient, 0);
  }
}

// Each adjustment interrupts the heart rate, so a walk under trees must not cause one in each shadow. With a swinging
// arm, the shadows are much shorter.
TEST(GainControl, IgnoresBriefShade) {
  constexpr u16 kCodes[] = {sample_code(23, 0), sample_code(23, 2)};
  constexpr double kSunlight = 0.6, kShade = 0.02, kSwings = 0.95;  // swings per second
  for (const double reflectance : {0.5, 0.08}) {
    SCOPED_TRACE(reflectance);
    Skin case_{reflectance, kSunlight, 8};
    skin = &case_;
    const auto measure_for = [&](u32 seconds, const auto& daylight) {
      for (u32 i = 0; i < seconds * case_.rate; ++i) {
        case_.daylight = daylight(i / 8.);
        const OpticalSample sample = case_.measure();
        agc_step(std::array{sample, sample}, kCodes, 0);
      }
    };
    const auto sunlight = [](double) { return kSunlight; };
    const auto shade = [](double) { return kShade; };
    const auto swinging = [&](double time) {
      return std::max(kSunlight * std::sin(2 * std::numbers::pi * kSwings * time), kShade);
    };
    agc_client_enable(kAgcContinuousHeartRateClient, 1);
    measure_for(10, sunlight);
    const u8 gain = case_.gain;
    reports = 0;
    measure_for(60, swinging);
    EXPECT_EQ(reports, 0u);
    for (u32 i = 0; i < 3; ++i) {
      measure_for(20, shade);
      measure_for(10, sunlight);
    }
    EXPECT_EQ(reports, 0u);
    measure_for(40, shade);
    EXPECT_EQ(reports, 1u);
    EXPECT_GT(agc_gain_from_code(case_.gain), agc_gain_from_code(gain));
    agc_client_enable(kAgcContinuousHeartRateClient, 0);
  }
}

// While the arm swings, sunlight saturates the photodiodes during a part of each swing, but never for a whole second.
TEST(GainControl, AdjustsAgainWhileTheArmSwingsInSunlight) {
  const struct {
    u32 client;
    u16 code, rate;
  } kMeasurements[] = {{kAgcTachogramClient, sample_code(2, 1), 256},
                       {kAgcContinuousHeartRateClient, sample_code(23, 0), 8}};
  for (const auto& [client, code, rate] : kMeasurements)
    for (const double daylight : {0.8, 1.2, 2.0}) {
      SCOPED_TRACE(testing::Message() << rate << " Hz in daylight of " << daylight);
      Skin case_{0.5, 0.02, rate};
      skin = &case_;
      agc_client_enable(client, 1);
      u32 first_saturated = 0, saturated = 0;
      for (u32 frame = 0; frame < 40u * rate; ++frame) {
        if (frame >= 2u * rate)
          case_.daylight = daylight + 0.8 * std::sin(2 * std::numbers::pi * frame / rate);
        const OpticalSample sample = case_.measure();
        agc_step({&sample, 1}, {&code, 1}, 0);
        const bool is_saturated = sample.second_value == 8'388'607;
        if (frame < 3u * rate) first_saturated += is_saturated;
        if (frame >= 30u * rate) saturated += is_saturated;
      }
      EXPECT_GT(first_saturated, rate / 10u);
      EXPECT_EQ(saturated, 0u);
      agc_client_enable(client, 0);
    }
}

TEST(GainControl, FinishesForRedLightThatOnlyPimboMeasures) {
  constexpr u16 kCode = sample_code(5, 0);
  Skin case_{0.5, 0.02};
  skin = &case_;
  reports = 0;
  agc_client_enable(kAgcThirdPimboClient, 1);
  for (u32 frames = 0; frames < 512; ++frames) {
    const OpticalSample sample = case_.measure();
    agc_step({&sample, 1}, {&kCode, 1}, 0);
  }
  EXPECT_EQ(reports, 1u);
  agc_client_enable(kAgcThirdPimboClient, 0);
}

// During its episodes, Pimbo requests additional measurements. No other client adjusts their LEDs.
TEST(GainControl, PimboAdjustsAllLedsThatItAddsToTheHeartRate) {
  const auto measured = [](u64 requests) {
    std::set<char> measurements;
    for (const auto& pattern : configuration_for_pattern(scan_pattern_for(requests)).patterns)
      measurements.insert(pattern.begin(), pattern.end());
    return measurements;
  };
  for (const u32 client : {kAgcFirstPimboClient, kAgcSecondPimboClient, kAgcThirdPimboClient})
    for (const u32 rate : {64, 256})
      for (const u64 heart_rate : {0x02, 0x04, 0x08, 0x10, 0x20}) {
        const auto usual = measured(heart_rate);
        for (const char measurement : measured(heart_rate | agc_client_key(client, rate)))
          EXPECT_TRUE(usual.contains(measurement) ||
                      agc_client_uses_measurement(client, static_cast<u8>(measurement)))
              << client << ", " << heart_rate << ": " << int{measurement};
      }
}

TEST(GainControl, LaterClientsDoNotChangeLedCurrentAndGain) {
  constexpr u32 kTachogram = 3, kVandrel = 5, kEpisodes = 25;
  constexpr u16 kCode = sample_code(2, 1);
  Skin case_{0.5, 0.02};
  skin = &case_;
  const auto measure_for = [&](u32 frames) {
    for (u32 i = 0; i < frames; ++i) {
      const OpticalSample sample = case_.measure();
      agc_step({&sample, 1}, {&kCode, 1}, 0);
    }
  };
  agc_client_enable(kTachogram, 1);
  measure_for(512);
  const u8 current = case_.current, gain = case_.gain;
  for (const u32 other : {kEpisodes, kVandrel}) {
    ASSERT_NE(agc_client_settings(other, kCode), nullptr);
    for (const bool on : {true, false}) {
      agc_client_enable(other, on);
      measure_for(1);
      EXPECT_EQ(case_.current, current) << other << on;
      EXPECT_EQ(case_.gain, gain) << other << on;
    }
  }
  agc_client_enable(kTachogram, 0);
}

// Slow measurements need much more light than the tachogram, which has the same priority.
TEST(GainControl, AdjustsForTheNextClientWhenTheFirstOneLeaves) {
  constexpr u16 kCode = sample_code(2, 1);
  Skin case_{0.5, 0.02};
  skin = &case_;
  agc_client_enable(kAgcTachogramClient, 1);
  settle(kCode);
  const u8 current = case_.current;
  agc_client_enable(kAgcTachogramClient, 0);

  agc_client_enable(kAgcVandrelClient, 1);
  settle(kCode);
  ASSERT_GT(case_.current, current);
  agc_client_enable(kAgcTachogramClient, 1);
  agc_client_enable(kAgcVandrelClient, 0);
  settle(kCode);
  EXPECT_EQ(case_.current, current);
  agc_client_enable(kAgcTachogramClient, 0);
}

// Adds the host's own client, which supports two rates.
void join_with_a_choice(u16 code) {
  constexpr float kNever = std::numeric_limits<float>::infinity();
  constexpr u8 kAt64And128 = 1 << 3 | 1 << 4;
  agc_host_settings[0] = {.state = kAgcTuned,
                          .current = 43,
                          .min_gain = 7,
                          .max_gain = 3,
                          .dark_limit = 70,
                          .light_limit = 70,
                          .rate_classes = kAt64And128,
                          .photodiode_limit = 0,
                          .noise_limits = {kNever, kNever, kNever, kNever},
                          .daylight_limits = {kNever, kNever, kNever, kNever}};
  agc_host_slots[0] = {code, 0};
  agc_host_slot_count = 1;
  agc_client_enable(kAgcHostClient, 1);
}

// Gain control cannot evaluate modulated light, so it must not begin an adjustment that would never end.
TEST(GainControl, KeepsLedCurrentAndGainWhileModulatedLightSaturates) {
  constexpr u16 kCode = sample_code(22, 1);
  constexpr u8 kModulated = 7;
  Skin case_{0.5, 0.02};
  skin = &case_;
  agc_client_enable(kAgcContactClient, 1);
  settle(kCode);
  const u8 current = case_.current, gain = case_.gain;
  case_.daylight = 3;
  for (u32 frames = 0; frames < 512; ++frames) {
    OpticalSample sample = case_.measure();
    sample.type = kModulated;
    agc_step({&sample, 1}, {&kCode, 1}, 0);
  }
  EXPECT_EQ(case_.current, current);
  EXPECT_EQ(case_.gain, gain);
  agc_client_enable(kAgcContactClient, 0);
}

// Samples of modulated light contain no daylight, which does not mean that the sunlight has ended. Measurements whose
// gain the host has selected are not adjusted either.
TEST(GainControl, KeepsLedCurrentAndGainIfTheDaylightIsUnknown) {
  constexpr u16 kCode = sample_code(22, 1);
  constexpr u8 kPlain = 2, kModulated = 7;
  for (const u8 type : {kModulated, kPlain}) {
    SCOPED_TRACE(+type);
    Skin case_{0.5, 1};
    skin = &case_;
    const auto measure_for = [&](u32 seconds, u8 type) {
      for (u32 i = 0; i < seconds * case_.rate; ++i) {
        OpticalSample sample = case_.measure();
        sample.type = type;
        agc_step({&sample, 1}, {&kCode, 1}, 0);
      }
    };
    agc_client_enable(kAgcContactClient, 1);
    measure_for(3, kPlain);
    if (type == kPlain) {
      agc_host_settings[0] = {.state = kAgcMerged, .current = 43, .min_gain = 0};
      agc_host_slots[0] = {kCode, 0};
      agc_host_slot_count = 1;
      agc_client_enable(kAgcHostClient, 1);
      measure_for(1, kPlain);
    }
    const u8 current = case_.current, gain = case_.gain;
    reports = 0;
    case_.daylight = 0;
    measure_for(10, type);
    EXPECT_EQ(reports, 0u);
    EXPECT_EQ(case_.current, current);
    EXPECT_EQ(case_.gain, gain);
    agc_client_enable(kAgcHostClient, 0);
    agc_client_enable(kAgcContactClient, 0);
  }
}

// Both the initial gain and the next gain that gain control tries saturate the photodiode.
TEST(GainControl, AdjustsSlowMeasurementsInSunlight) {
  constexpr u16 kCode = sample_code(24, 0);
  Skin case_{.reflectance = 0.5, .daylight = 2};
  skin = &case_;
  agc_client_enable(kAgcLightCheckClient, 1);
  settle(kCode);
  EXPECT_LT(case_.measure().second_value, 8'388'607);
  agc_client_enable(kAgcLightCheckClient, 0);
}

// In the first case, gain control must select the lowest gain and then also dim the LED. In the second one, the
// photodiode stays saturated with the dimmest LED, so further adjustments would not help.
TEST(GainControl, FinishesInTheBrightestDaylight) {
  constexpr u16 kCode = sample_code(5, 2);
  for (const double daylight : {5.3, 5.58}) {
    SCOPED_TRACE(daylight);
    Skin case_{.reflectance = 0.9, .daylight = daylight};
    skin = &case_;
    agc_client_enable(kAgcVandrelClient, 1);
    settle(kCode);
    for (u32 frames = 0; frames < 1024; ++frames) {
      const OpticalSample sample = case_.measure();
      agc_step({&sample, 1}, {&kCode, 1}, 0);
    }
    EXPECT_EQ(reports, 1u);
    EXPECT_EQ(case_.current, 14);
    agc_client_enable(kAgcVandrelClient, 0);
  }
}

// A slot of the chip serves several measurements, and keeps the LED current and the gains of the latest one. If no
// client uses the slot's present measurement, gain control must switch the LED off and reset the gains.
TEST(GainControl, ResetsTheLedAndGainsOfAnUnusedMeasurement) {
  constexpr u16 kCode = sample_code(23, 0);
  constexpr u8 kHighestGain = 6;
  Skin case_{.reflectance = 0.5, .daylight = 0.02, .current = 228, .gain = kHighestGain};
  skin = &case_;
  const OpticalSample sample = case_.measure();
  agc_step({&sample, 1}, {&kCode, 1}, 0);
  EXPECT_EQ(case_.current, 0);
  EXPECT_EQ(case_.gain, 0);
}

TEST(GainControl, SelectsASamplingRateSupportedByTheClient) {
  constexpr u16 kCode = sample_code(2, 1);
  Skin case_{0.5, 0.02};
  skin = &case_;
  join_with_a_choice(kCode);
  settle(kCode);
  EXPECT_TRUE(optical_shared_sample_rate() == 64 || optical_shared_sample_rate() == 128)
      << optical_shared_sample_rate();
  agc_client_enable(kAgcHostClient, 0);
}

// Only green measurements select a common rate, so other measurements must not wait for this selection.
TEST(GainControl, FinishesForRedLightThatAllowsSeveralSamplingRates) {
  constexpr u16 kCode = sample_code(5, 0);
  Skin case_{0.5, 0.02};
  skin = &case_;
  join_with_a_choice(kCode);
  settle(kCode);
  agc_client_enable(kAgcHostClient, 0);
}

// Pimbo's settings allow two rates, so its green measurements select a common one. They must not wait for measurements
// that the chip's scan pattern lacks, even if the previous pattern contained them.
TEST(GainControl, SelectsTheSamplingRateWithoutUnmeasuredLights) {
  constexpr u16 kCodes[] = {sample_code(2, 1), sample_code(3, 1)};
  Skin case_{0.5, 0.02};
  skin = &case_;
  agc_client_enable(kAgcSecondPimboClient, 1);
  reports = 0;
  for (u32 frame = 0; frame < 1024; ++frame) {
    const OpticalSample samples[] = {case_.measure(), case_.measure()};
    const std::size_t count = frame < 3 ? 2 : 1;
    agc_step(std::span(samples).first(count), std::span(kCodes).first(count), frame * sensing_second / 256);
  }
  EXPECT_EQ(reports, 1u);
  agc_client_enable(kAgcSecondPimboClient, 0);
}

// The host's client allows 64 and 128 samples per second, and the other client only 64.
TEST(GainControl, FinishesIfAnotherClientDeterminesTheSamplingRate) {
  constexpr u16 kCode = sample_code(2, 1);
  Skin case_{0.5, 0.02};
  skin = &case_;
  agc_client_enable(kAgcSlowGainControlClient, 1);
  join_with_a_choice(kCode);
  settle(kCode);
  EXPECT_EQ(optical_shared_sample_rate(), 64);
  agc_client_enable(kAgcHostClient, 0);
  agc_client_enable(kAgcSlowGainControlClient, 0);
}

// Pimbo's client allows 64 and 256 samples per second, and the other client only 64.
TEST(GainControl, SelectsASamplingRateThatAllClientsSupport) {
  constexpr u16 kCode = sample_code(2, 1);
  Skin case_{0.5, 0.02};
  skin = &case_;
  agc_client_enable(kAgcSlowGainControlClient, 1);
  agc_client_enable(kAgcSecondPimboClient, 1);
  settle(kCode);
  EXPECT_EQ(optical_shared_sample_rate(), 64);
  agc_client_enable(kAgcSecondPimboClient, 0);
  agc_client_enable(kAgcSlowGainControlClient, 0);
}

// For tests, the host sets the gain, the LED current and the rate itself.
TEST(GainControl, UsesTheSamplingRateOfTheHostsTest) {
  constexpr u16 kCode = sample_code(2, 1);
  Skin case_{0.5, 0.02};
  skin = &case_;
  agc_host_slots[0] = {kCode, 0};
  agc_host_slot_count = 1;
  for (const u16 rate : {256, 64}) {
    agc_test_config(kAgcMerged, 50, 0, static_cast<u8>(agc_rate_index(rate)), &agc_host_settings[0]);
    agc_client_enable(kAgcHostClient, 1);
    EXPECT_EQ(optical_shared_sample_rate(), rate);
  }
  agc_client_enable(kAgcHostClient, 0);
  EXPECT_EQ(optical_shared_sample_rate(), 256) << "the test has ended";
}

// The host can list the samples of its next measurement while the present one is still running.
TEST(GainControl, SwitchesLedsOffThatTheHostNoLongerLists) {
  constexpr u16 kCode = sample_code(5, 0), kNextCode = sample_code(6, 0);
  constexpr u8 kCurrent = 50;
  Skin case_{0.5, 0.02};
  skin = &case_;
  const auto measure = [&] {
    const OpticalSample sample = case_.measure();
    agc_step({&sample, 1}, {&kCode, 1}, 0);
  };
  agc_test_config(kAgcMerged, kCurrent, 0, 5, &agc_host_settings[0]);
  agc_host_slots[0] = {kCode, 0};
  agc_host_slot_count = 1;
  agc_client_enable(kAgcHostClient, 1);
  measure();
  EXPECT_EQ(case_.current, kCurrent);
  agc_host_slots[0] = {kNextCode, 0};
  agc_client_enable(kAgcHostClient, 0);
  measure();
  EXPECT_EQ(case_.current, 0);
}

// A rate without noise limits cannot show whether the light is bright enough. While it is the best one, the search
// continues, even if another rate passes its checks.
TEST(GainControl, ComparesAllRatesIfTheBestOneHasNoNoiseLimits) {
  constexpr float kNever = std::numeric_limits<float>::infinity(), kEasy = 1e-6f;
  AgcChannel channel{.measurement = 5, .tuned = 1, .current = 64, .rate_classes = 0b111};
  channel.settings[0] = {.state = kAgcTuned,
                         .min_gain = 7,
                         .max_gain = 3,
                         .dark_limit = 70,
                         .light_limit = 45,
                         .rate_classes = 0b111,
                         .noise_limits = {kNever, kEasy, kNever},
                         .daylight_limits = {kNever, kEasy, kNever}};
  channel.averages[0] = {.dark = 1000, .light = 1000};
  agc_led_currents(channel);
  EXPECT_EQ(channel.found.rate_class, 2);
}

TEST(GainControl, AdjustsTheGreenLedAfterSelectingTheSamplingRate) {
  constexpr u32 kTachogram = 3, kGreenLed = 4, kFirstOfHost = 28, kLed = 1;
  constexpr u16 kCode = sample_code(kFirstOfHost, 0);
  Skin case_{0.5, 0.02};
  skin = &case_;
  agc_set_host_measurement(0, kGreenLed, true);
  join_with_a_choice(kCode);
  agc_client_enable(kTachogram, 1);
  const AgcChannel& led = agc_channels()[kLed];
  EXPECT_EQ(led.state, kAgcHolding);
  settle(kCode);
  EXPECT_EQ(led.state, kAgcAveraging);
  EXPECT_EQ(agc_rate_from_index(static_cast<u32>(std::countr_zero(led.rate_classes))),
            optical_shared_sample_rate());
  EXPECT_TRUE(std::has_single_bit(led.rate_classes));
  agc_client_enable(kTachogram, 0);
  agc_client_enable(kAgcHostClient, 0);
}
}  // namespace
