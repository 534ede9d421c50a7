#include "gpu/reports/statistics.h"

#include <gtest/gtest.h>

#include "gpu/reports/host_ring.h"
#include "gpu/reports/log.h"

GpuSharedRecords kpqShared;

namespace {
u32 bells, lines;
}  // namespace

RingWriteLock::RingWriteLock() : is_masked_(false), is_held_(true) {}
RingWriteLock::~RingWriteLock() {}
void publish(GpuRing& ring, u32 write) { ring.write = write; }
void notify_host() { ++bells; }
void kpqLog(const char*, ...) { ++lines; }

namespace {
TEST(GpuStatistics, NotifyTheHostWhenTheirBufferIsNearlyFull) {
  GpuRing ring{};
  GpuStatisticRecord records[kGpuStatisticsRingEntryCount]{};
  kpqShared.statistics = {&ring, records};
  const auto post = [&](u32 count) {
    bells = 0;
    for (u32 i = 0; i < count; ++i)
      kpqStatsPost(GpuStatisticRecord{.kind = kStatisticEnergy, .time = ring.write});
    return bells;
  };
  EXPECT_EQ(post(192), 0u);
  EXPECT_EQ(post(1), 1u);
  EXPECT_EQ(post(62), 0u) << "the host has already been notified";
  EXPECT_EQ(+ring.write, 255u);
  EXPECT_EQ(post(2), 2u) << "the ring is full";
  EXPECT_EQ(+ring.write, 255u);
  EXPECT_EQ(lines, 1u);
  ring.read = 100;
  EXPECT_EQ(post(1), 0u);
  EXPECT_EQ(+ring.write, 0u);
  EXPECT_EQ(+records[255].time, 255u);
}
}  // namespace
