#include "hub/motion/impact/collection.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "common/durations.h"

namespace {
struct ImpactCollectionTest : testing::Test, ImpactListener {
  void send(const TesselRecord& record, u64, bool wakes_host) override {
    records.push_back(record);
    wakes += wakes_host;
  }
  void enable_sample_streams(bool on) override { is_on = on; }

  void command(ImpactCommand::Kind kind) { collection.command({.kind = kind}, now); }
  void simulate(u32 seconds) {
    for (; seconds; --seconds) {
      collection.begin_update();
      for (u32 i = 0; i < 800; ++i, now += kSecond / 800) {
        collection.add_high_rate_acceleration({{}, now}, now);
        if (i % 8 == 0) {
          collection.add_acceleration({{}, now}, now);
          collection.add_magnetic_field({{}, 0, now}, now);
        }
        if (i % 4 == 0) collection.add_motion({.time = now}, now);
        if (i % 32 == 0) collection.add_pressure({101'000, 25, now}, now);
      }
      collection.end_update();
    }
  }
  u32 entries(TesselRecord::Stream stream) const {
    u32 count = 0;
    for (const TesselRecord& record : records)
      if (record.stream == stream) count += record.count;
    return count;
  }
  u32 sent(TesselRecord::Stream stream) const {
    return static_cast<u32>(
        std::ranges::count_if(records, [=](const TesselRecord& record) { return record.stream == stream; }));
  }

  const std::unique_ptr<ImpactRingBuffers> rings = std::make_unique<ImpactRingBuffers>();
  ImpactCollection collection{*rings, *this};
  u64 now = kSecond;
  std::vector<TesselRecord> records;
  u32 wakes = 0;
  bool is_on = false;
};

TEST_F(ImpactCollectionTest, SendsTheSamplesBeforeAndAfterAnImpact) {
  command(ImpactCommand::kEnable);
  EXPECT_TRUE(is_on);
  simulate(20);
  command(ImpactCommand::kArm);
  EXPECT_EQ(wakes, 0u);
  simulate(1);
  records.clear();
  const u64 impact = now;
  collection.trigger({.path = 2, .time = impact}, now);
  ASSERT_EQ(records.back().stream, TesselRecord::kTrigger);
  EXPECT_EQ(records.back().data[0], 2);
  simulate(90);
  EXPECT_EQ(entries(TesselRecord::kAcceleration), 2100u + 6000);
  EXPECT_EQ(entries(TesselRecord::kMagneticField), 2100u + 6000);
  EXPECT_EQ(entries(TesselRecord::kDeviceMotion), 4200u + 12000);
  EXPECT_EQ(entries(TesselRecord::kPressure), 250u + 1500);
  EXPECT_EQ(entries(TesselRecord::kFastAcceleration), 49600u);
  EXPECT_EQ(sent(TesselRecord::kFinished), 1u);
  TesselVectorSample first;
  for (const TesselRecord& record : records)
    if (record.stream == TesselRecord::kFastAcceleration) {
      std::memcpy(&first, record.data, sizeof first);
      break;
    }
  EXPECT_NEAR(static_cast<double>(impact - first.time), 2e6, 2e4);
}

// The host has ended the collection right after the first pressure sample, and starts it again later.
TEST_F(ImpactCollectionTest, SendsAFullMinuteOfPressureSamplesAfterAPause) {
  command(ImpactCommand::kEnable);
  collection.add_pressure({101'000, 25, now}, now);
  command(ImpactCommand::kReset);
  now += kMinute;
  command(ImpactCommand::kEnable);
  const auto measure = [&](u32 count) {
    for (; count; --count) {
      now += kSecond / 240;
      collection.add_pressure({101'000, 25, now}, now);
    }
  };
  collection.begin_update();
  measure(10);
  collection.end_update();
  collection.trigger({}, now);
  measure(90 * 240);
  EXPECT_EQ(entries(TesselRecord::kPressure), 10u + 60 * 240);
}

TEST_F(ImpactCollectionTest, SendsAllSamplesIfTheMaximumCountIsNegative) {
  command(ImpactCommand::kEnable);
  collection.command(
      ImpactCommand::make(ImpactCommand::kConfigure, ImpactCounts{.acceleration = -1, .timeout = 96000}),
      now);
  simulate(2);
  collection.trigger({}, now);
  simulate(70);
  EXPECT_EQ(entries(TesselRecord::kAcceleration), 200u + 6000);
}

TEST_F(ImpactCollectionTest, TimesOutIfSamplesAreMissing) {
  command(ImpactCommand::kEnable);
  collection.command(ImpactCommand::make(ImpactCommand::kConfigure, ImpactCounts{100, 0, 0, 0, 0, 0, 15}),
                     now);
  simulate(1);
  collection.trigger({}, now);
  simulate(1);
  EXPECT_EQ(collection.state(), ImpactCollection::kTimedOut);
  EXPECT_EQ(sent(TesselRecord::kTimedOut), 1u);
  EXPECT_FALSE(is_on);
  command(ImpactCommand::kEnable);
  EXPECT_EQ(collection.state(), ImpactCollection::kTimedOut);
  command(ImpactCommand::kReset);
  command(ImpactCommand::kEnable);
  EXPECT_EQ(collection.state(), ImpactCollection::kEnabled);
}

TEST_F(ImpactCollectionTest, RejectsCommandsInTheWrongState) {
  command(ImpactCommand::kArm);
  EXPECT_EQ(collection.state(), ImpactCollection::kIdle);
  command(ImpactCommand::kEnable);
  command(ImpactCommand::kArm);
  EXPECT_EQ(collection.state(), ImpactCollection::kArmed);
  command(ImpactCommand::kEnable);
  EXPECT_EQ(collection.state(), ImpactCollection::kArmed);
  records.clear();
  command(ImpactCommand::kReportState);
  ASSERT_EQ(records.size(), 1u);
  EXPECT_EQ(records[0].state, ImpactCollection::kArmed);
}
}  // namespace
