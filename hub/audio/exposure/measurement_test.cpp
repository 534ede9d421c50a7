#include "hub/audio/exposure/measurement.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

void HMX_log_line(u32, const char*, u32, const char*, ...) {}

namespace {
constexpr u32 kRate = 16'000;

struct SoundMeasurement : testing::Test {
  // Feeds a tone; `duration` is in milliseconds.
  void add_samples(u32 duration, double amplitude = 0.1, bool is_disturbed = false) {
    std::vector<s16> samples(u64{kRate} * duration / 1000);
    for (u32 i = 0; i < samples.size(); ++i)
      samples[i] = static_cast<s16>(32767 * amplitude * std::sin(2 * std::numbers::pi * i / 16));
    measurement.add_samples(samples, is_disturbed);
  }
  std::optional<ExposureEvent> measure(double amplitude = 0.1, bool is_disturbed = false) {
    add_samples(microphone.settle_time, 1);  // ignored as settling time
    add_samples(measurement.configuration().duration, amplitude, is_disturbed);
    now += 1000 * u64{measurement.configuration().period};
    return measurement.finish(now, measurement.microphone_on_time());
  }

  const MicrophoneInfo microphone{.settle_time = 50, .sensitivity = 120};
  u64 now = 1'000'000;
  ExposureMeasurement measurement;
};

TEST_F(SoundMeasurement, RejectsPeriodsThatAreTooShort) {
  constexpr struct {
    u32 period, duration, turn_on_time, rate;
    bool fits, is_continuous;
  } kCases[] = {{10'000, 2'000, 8'001, kRate, false, false},
                {10'000, 2'000, 8'000, kRate, true, true},
                {10'000, 2'000, 100, kRate, true, false},
                {500, 500, 600, kRate, true, true},
                {99, 99, 0, kRate, false, false},
                {100, 100, 0, kRate, true, true},
                {10'000, 2'000, 0, 44'100, false, false},
                {10'000, 2'000, 0, 48'000, true, false},
                {10'000, 2'000, ~0u, kRate, false, false}};
  for (const auto& [period, duration, turn_on_time, rate, fits, is_continuous] : kCases) {
    SCOPED_TRACE(testing::Message() << duration << " of " << period << " after " << turn_on_time);
    const ExposureConfiguration wanted{.period = period, .duration = duration};
    const IoStatus status = measurement.configure(wanted, {.turn_on_time = turn_on_time, .rate = rate});
    EXPECT_EQ(status == IoStatus::ok, fits);
    if (fits) {
      EXPECT_EQ(measurement.is_continuous(), is_continuous);
    }
  }
}

TEST_F(SoundMeasurement, IgnoresPeriodsInWhichTheWatchPlaysASound) {
  ASSERT_EQ(measurement.configure({}, microphone), IoStatus::ok);
  const auto event = measure();
  ASSERT_TRUE(event);
  EXPECT_NEAR(event->level, 97, 0.1);
  EXPECT_EQ(event->waiting, 1u);

  EXPECT_FALSE(measure(0.1, true));
  EXPECT_EQ(measurement.last_level, 0);
  EXPECT_EQ(measurement.disturbed, 1u);
  EXPECT_TRUE(measure());

  for (const u32 duration : {1599u, 1600u}) {  // 80 % of 2000 ms are needed
    add_samples(microphone.settle_time);
    add_samples(duration);
    EXPECT_EQ(measurement.finish(now, measurement.microphone_on_time()).has_value(), duration == 1600u);
  }
  measurement.count_missed_period();
  EXPECT_EQ(measurement.missed, 1u);
  EXPECT_EQ(measurement.unread_level_count(), 3u);

  add_samples(100, 0.1, true);
  measurement.reset();
  EXPECT_TRUE(measure()) << "what was disturbed was never finished";
}

TEST_F(SoundMeasurement, DoesNotRepeatAWarningWithinTheHoldOffTime) {
  ASSERT_EQ(measurement.configure({.hold_off = 30'000}, microphone), IoStatus::ok);
  measurement.OverrideSPL(true, 100.0f);
  EXPECT_EQ(measure()->type, 0u) << "exactly the limit";
  measurement.OverrideSPL(true, 101.0f);
  for (const u32 type : {1u, 0u, 0u, 1u}) EXPECT_EQ(measure()->type, type);
  measurement.OverrideSPL(true, 60.0f);
  EXPECT_EQ(measure()->too_loud, 1) << "until the host has read";
  std::array<SoundLevel, 8> levels;
  EXPECT_EQ(measurement.read(levels), 1u);
  EXPECT_EQ(levels[0].level, 100.0f);
  EXPECT_EQ(measure()->too_loud, 0);
}

// The warning for an invalid level is not sent, but starts the hold-off time anyway.
TEST_F(SoundMeasurement, AnInvalidLevelAlsoStartsTheHoldOffTime) {
  ASSERT_EQ(measurement.configure({.hold_off = 15'000}, microphone), IoStatus::ok);
  measurement.OverrideSPL(true, 101);
  EXPECT_FALSE(measure(0.1, true));
  EXPECT_EQ(measure()->type, 0u);
  EXPECT_EQ(measure()->type, 1u);
}

TEST_F(SoundMeasurement, NotifiesTheHostOfManyUnreadLevels) {
  EXPECT_EQ(measurement.OverrideThresh(true, ExposureMeasurement::kMaxLevels + 1), IoStatus::bad_argument);
  ASSERT_EQ(measurement.OverrideThresh(true, 2), IoStatus::ok);
  ASSERT_EQ(measurement.configure({.hold_off = 0}, microphone), IoStatus::ok);
  for (const u32 type : {0u, 0u, 2u, 2u}) EXPECT_EQ(measure()->type, type);
  ASSERT_EQ(measurement.OverrideThresh(false, 0), IoStatus::ok);
  EXPECT_EQ(measure()->type, 0u);
}

TEST_F(SoundMeasurement, KeepsTheLatestLevels) {
  ASSERT_EQ(measurement.configure({.period = 200, .duration = 100}, microphone), IoStatus::ok);
  for (u32 i = 1; i <= 130; ++i) {
    measurement.OverrideSPL(true, static_cast<float>(i) / 2);
    const auto event = measure();
    ASSERT_TRUE(event);
    EXPECT_EQ(event->type, i == 120 ? 2u : 0u) << i;
    EXPECT_EQ(event->has_lost_levels, i > ExposureMeasurement::kMaxLevels);
  }
  EXPECT_EQ(measurement.lost, 4u);
  measurement.levels_per_read = 1000;
  std::array<SoundLevel, 200> levels;
  ASSERT_EQ(measurement.read(levels), ExposureMeasurement::kMaxLevels);
  EXPECT_EQ(levels[0].level, 2.5f);
  EXPECT_EQ(levels[125].level, 65.0f);
}

TEST_F(SoundMeasurement, ContinuousMeasurementWaitsUntilTheMicrophoneHasSettled) {
  ASSERT_EQ(measurement.configure({.period = 100, .duration = 100}, {.turn_on_time = 200, .settle_time = 50}),
            IoStatus::ok);
  ASSERT_TRUE(measurement.is_continuous());
  for (const bool is_told : {false, false, true, true}) {
    add_samples(100);
    EXPECT_EQ(measurement.finish(now, 100).has_value(), is_told);
  }
}
}  // namespace
