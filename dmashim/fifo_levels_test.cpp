#include <gtest/gtest.h>

#include "dmashim/shim_channel.h"

namespace {
FifoLevels levels(TransferDirection direction, u32 size, u32 trigger, u32 limit) {
  return fifo_levels(direction,
                     {.address = 0, .size = size, .trigger = trigger, .limit = limit, .reserved = 0});
}

TEST(FifoLevels, AreCalculatedFromTheHostsConfiguration) {
  const struct {
    TransferDirection direction;
    u32 size, trigger, limit, threshold, reserve;
  } cases[] = {
      {kMemoryToDevice, 64, 48, 8, 48, 44},
      {kMemoryToDevice, 64, 16, 8, 48, 44},
      {kMemoryToDevice, 64, 16, 40, 40, 24},
      {kDeviceToMemory, 64, 32, 16, 16, 0},
  };
  for (const auto& c : cases) {
    const FifoLevels found = levels(c.direction, c.size, c.trigger, c.limit);
    EXPECT_EQ(found.threshold, c.threshold) << c.trigger;
    EXPECT_EQ(found.reserve, c.reserve) << c.trigger;
  }
}

// `reserve` is the part of the FIFO that the firmware leaves empty. If the threshold did not exceed it, the service
// routine could transfer nothing, and the shim would interrupt again at once.
TEST(FifoLevels, InterruptOccursOnlyWhenDataCanBeTransferred) {
  for (const TransferDirection direction : {kMemoryToDevice, kDeviceToMemory})
    for (u32 size = 4; size <= 64; size += 4)
      for (u32 trigger = 0; trigger <= size; ++trigger)
        for (u32 limit = 1; limit <= size; ++limit) {
          const FifoLevels found = levels(direction, size, trigger, limit);
          ASSERT_GT(found.threshold, found.reserve) << size << ' ' << trigger << ' ' << limit;
          ASSERT_LE(found.threshold, size) << size << ' ' << trigger << ' ' << limit;
        }
}
}  // namespace
