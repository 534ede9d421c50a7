#include "sense/accelerometer/samples.h"

#include <gtest/gtest.h>

#include <vector>

#include "sense/accelerometer/reports.h"

static std::vector<u32> reported;
void accel_report_clients(u32, u32 clients) { reported.push_back(clients); }

// The clients take no samples until the ring is full.
TEST(AccelerometerSamples, ReplaceOldOnesIfTheRingIsFull) {
  const auto store = [](u64 time) {
    accel_sample sample{.time = time, .flags = accel_sample::kFilled};
    accel_store(sample);
    return (sample.flags & accel_sample::kOverflow) != 0;
  };
  for (u32 time = 1; time < kAccelSamples; ++time) EXPECT_FALSE(store(time)) << time;
  EXPECT_TRUE(store(kAccelSamples));
  accel_sample sample;
  for (u32 time = 2; time <= kAccelSamples; ++time) {
    ASSERT_TRUE(accel_take_unread(&sample));
    EXPECT_EQ(+sample.time, time);
  }
  EXPECT_FALSE(accel_take_unread(&sample));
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
