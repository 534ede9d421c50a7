#include "host/sense/heart_rate.h"

#include <gtest/gtest.h>

TEST(HeartRateMeter, StartsAgainWhenTheDeviceRestarts) {
  host::HeartRateMeter meter;
  const auto beat_until = [&](double end, double step) {
    for (double time = 0; time < end; time += step) meter.add({time, 1, true});
  };
  beat_until(60, 1);
  EXPECT_DOUBLE_EQ(meter.beats_per_minute(), 60);
  beat_until(1, 0.5);
  EXPECT_EQ(meter.beats_per_minute(), 0);  // two beats are not enough
  beat_until(4, 0.5);
  EXPECT_DOUBLE_EQ(meter.beats_per_minute(), 120);
}

TEST(HeartBeat, IsNotReadFromIncompleteReports) {
  host::SensingReport report{.time = 0, .interface = kTelurix, .bytes = std::vector<u8>(34)};
  report.bytes[0] = 0x88;
  report.bytes[13] = 2;  // upper byte of 512, in units of 1/256 s
  const auto beat = host::heart_beat(report);
  ASSERT_TRUE(beat);
  EXPECT_EQ(beat->time, 2);
  for (const std::size_t size : {33, 1, 0}) {
    report.bytes.resize(size);
    EXPECT_FALSE(host::heart_beat(report)) << size;
  }
}
