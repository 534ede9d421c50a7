/*
 * Checks where the allocator places blocks, that it reuses and zeroes released ones, and that
 * buffers refuse access beyond their end.
 */
#include "host/shared_memory.h"

#include <gtest/gtest.h>

#include "chip/memory_map.h"

namespace {
TEST(SharedMemory, AllocatesAndReleasesWholePages) {
  constexpr u64 kPage = host::SharedMemory::kPageSize;
  soc::Core core;
  host::SharedMemory memory(core, chip::kHostRamAddress, 2 << 20);
  const auto first = memory.allocate(1), second = memory.allocate(3 * kPage + 1),
             third = memory.allocate(kPage);
  EXPECT_EQ(first.bytes.size(), kPage);
  EXPECT_EQ(second.address, first.address + kPage);
  EXPECT_EQ(third.address, second.address + 4 * kPage);

  second.at<u64>(8) = 7;
  EXPECT_EQ(core.memory(second.address + 8, 1)[0], std::byte{7});
  memory.release(second);
  // The 4 pages that `second` left are too few for 5, so this block goes behind `third`. The next
  // request fits the gap exactly.
  EXPECT_GT(memory.allocate(5 * kPage).address, third.address);
  const auto again = memory.allocate(4 * kPage);
  EXPECT_EQ(again.address, second.address);
  EXPECT_EQ(again.at<u64>(8), 0u);
  // Asks for all 128 pages while 11 are in use.
  EXPECT_THROW(memory.allocate(2 << 20), std::runtime_error);
}

TEST(SharedMemory, RejectsAccessOutsideABuffer) {
  soc::Core core;
  host::SharedMemory memory(core, chip::kHostRamAddress, 2 << 20);
  const auto buffer = memory.allocate(1);
  const u64 end = buffer.bytes.size();
  EXPECT_NO_THROW(buffer.at<u64>(end - 8));
  EXPECT_THROW(buffer.at<u64>(end - 4), std::out_of_range);
  // Adding the size to this offset would wrap to 0, so a check of the sum would pass.
  EXPECT_THROW(buffer.at<u8>(~u64{0}), std::out_of_range);
  EXPECT_TRUE(memory.at(chip::kHostRamAddress + (2 << 20) - 1, 2).bytes.empty());
}
}  // namespace
