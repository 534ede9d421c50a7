#include "sense/accelerometer/samples.h"

#include <gtest/gtest.h>

#include <vector>

#include "sense/accelerometer/reports.h"

static std::vector<u32> reported;
void accel_send_client_report(u32, u32 clients) { reported.push_back(clients); }

// The clients take no samples until the ring is full.
TEST(AccelerometerSamples, ReplaceOldOnesIfTheRingIsFull) {
  const auto store = [](u64 time) {
    accel_sample sample{.time = time, .flags = accel_sample::kValid};
    accel_store_sample(sample);
    return (sample.flags & accel_sample::kOverflow) != 0;
  };
  for (u32 time = 1; time < kAccelRingSize; ++time) EXPECT_FALSE(store(time)) << time;
  EXPECT_TRUE(store(kAccelRingSize));
  accel_sample sample;
  for (u32 time = 2; time <= kAccelRingSize; ++time) {
    ASSERT_TRUE(accel_pop_unread_sample(&sample));
    EXPECT_EQ(+sample.time, time);
  }
  EXPECT_FALSE(accel_pop_unread_sample(&sample));
}

// The reports to the host have a bit for each enabled client, except for those that are always enabled.
TEST(AccelerometerClients, AreReportedToTheHostWhenEnabledOrDisabled) {
  constexpr u8 kAlwaysOn = 0, kSwitched = 2, kUnknown = 5;
  const auto ignore_sample = [](const accel_sample*) {};
  accel_svc_register_client(ignore_sample, {.id = kAlwaysOn, .enabled = 1});
  accel_svc_register_client(ignore_sample, {.id = kSwitched});
  for (const u32 enable : {1, 1, 0}) accel_svc_client_enable(kSwitched, enable);
  accel_svc_client_enable(kUnknown, 1);
  EXPECT_EQ(reported, (std::vector<u32>{1 << kSwitched, 0}));
}

TEST(AccelerometerSamples, AreFoundByAgeAndTime) {
  constexpr u64 kPeriodSetting = 10;
  accel_sample sample;
  for (u64 i = 1; i <= kAccelRingSize; ++i) {
    sample = {.time = kPeriodSetting * i};
    accel_store_sample(sample);
    accel_pop_unread_sample(&sample);
  }
  EXPECT_EQ(accel_svc_sample_at(0, &sample), 0u);
  EXPECT_EQ(+sample.time, kPeriodSetting * kAccelRingSize);
  EXPECT_EQ(accel_svc_sample_at(kAccelRingSize - 1, &sample), 0u);
  EXPECT_EQ(+sample.time, kPeriodSetting);
  EXPECT_EQ(accel_svc_sample_at(kAccelRingSize, &sample), 1u);
  for (const u64 time : {5 * kPeriodSetting, 5 * kPeriodSetting + 9}) {
    const accel_adjacent_samples found = accel_svc_samples_around(time);
    EXPECT_EQ(+found.before.time, 5 * kPeriodSetting) << time;
    EXPECT_EQ(+found.after.time, 6 * kPeriodSetting) << time;
  }
}
