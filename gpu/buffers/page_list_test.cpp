#include <gtest/gtest.h>

#include <algorithm>
#include <span>
#include <vector>

#include "gpu/buffers/parameter_buffer.h"
#include "gpu/buffers/registers.h"
#include "gpu/hardware/gpu_memory.h"
#include "kernel/native/registers.h"
#include "soc/gpu/buffer_manager.h"
#include "soc/gpu/request_registers.h"

volatile u32 kpqRecoveryFlag;
RegisterWindow kpqGpu;

namespace {
constexpr u64 kList = 0x12'3456'7000, kBlocks = 0x20'0000'0000;  // GPU addresses
constexpr u32 kCount = 4, kRoom = 3 * 32, kId = 5, kContext = 9;

u32 pages[kRoom + 1];
GpuParameterBufferBlock blocks[kCount];
GpuMemoryBlockRing ring;
bool is_mapped;

struct GpuPageList : testing::Test {
  GpuPageList() {
    kpqGpu = {gpu.base, gpu.size, true};
    is_mapped = true;
    std::ranges::fill(pages, 0);
    for (u32 i = 0; i < kCount; ++i)
      for (u32 j = 0; j < 8; ++j) blocks[i].chunks[j] = 1000 * (i + 1) + 100 * j;
    ring.write = 0;
  }
  u32 state(u32 word) const { return manager.get(16 * kId + 4 * word); }

  soc::GpuRequestRegisters registers;
  soc::GpuBufferManager manager;
  NativeRegisterWindow gpu{0x1'0000'0000, 0x2'0000, registers}, states{0x2'0000'0000, 0x800, manager};
  GpuParameterBuffer buffer{.id = kId,
                            .hardware_slot = kId,
                            .page_list = kList,
                            .page_list_size = kRoom * sizeof(u32),
                            .blocks = kCount,
                            .block_ring = kBlocks,
                            .block_control = {reinterpret_cast<u64>(&ring)},
                            .chunk = 32 << 10};
};
}  // namespace

u64 kpqMapGpuRange(u64 gpu_address, u32 context, u64) {
  EXPECT_EQ(context, kContext);
  if (!is_mapped) return 0;
  return reinterpret_cast<u64>(gpu_address == kList ? static_cast<void*>(pages) : blocks);
}
void kpqUnmapGpuRange(u64, u32) {}
bool is_host_memory(u64 address, u64) { return address; }
RegisterWindow gpu_register_window(GpuRegisterWindowIndex) { return {0x2'0000'0000, 0x800, true}; }

namespace {
TEST_F(GpuPageList, ListsThePagesOfEachBlock) {
  const struct {
    u32 chunk, pages;
    std::vector<u32> first, last;
  } cases[] = {
      {16 << 10, 32, {1000, 1001, 1002, 1003, 1100}, {1700, 1701, 1702, 1703}},
      {32 << 10, 32, {1000, 1001, 1002, 1003, 1004}, {1304, 1305, 1306, 1307}},
      {128 << 10, 32, {1000, 1001, 1002, 1003, 1004}, {1028, 1029, 1030, 1031}},
      {8 << 10, 0, {0}, {}},  // a block has 128 KB but lists at most 8 chunks, so 8 KB chunks are too small
      {256 << 10, 0, {0}, {}},
      {0, 0, {0}, {}},
  };
  for (const auto& [chunk, count, first, last] : cases) {
    SCOPED_TRACE(chunk);
    std::ranges::fill(pages, 0);
    buffer.chunk = chunk;
    buffer.blocks_taken = buffer.pages = 0;
    ring.write = 1;
    EXPECT_EQ(kpqParameterBufferGrow(buffer, kContext), count);
    EXPECT_EQ(+buffer.blocks_taken, 1u);
    EXPECT_TRUE(std::ranges::equal(first, std::span(pages, first.size())));
    EXPECT_TRUE(std::ranges::equal(last, std::span(pages + count - last.size(), last.size())));
  }
}

// The free pages are a part of the ring, which may wrap around. New pages must be added to that part.
TEST_F(GpuPageList, AddsNewPagesToTheFreeOnes) {
  const struct {
    u32 taken, returned, is_used_up;
    u32 place, new_returned;
  } cases[] = {{0, 0, 0, 32, 0}, {20, 10, 0, 32, 10}, {10, 20, 0, 20, 52}, {7, 7, 1, 7, 39}};
  for (const auto& [taken, returned, is_used_up, place, new_returned] : cases) {
    SCOPED_TRACE(testing::Message() << taken << " " << returned);
    std::ranges::fill(pages, 0);
    buffer.pages = 32;
    buffer.blocks_taken = 1;
    ring.write = 2;
    manager.set(16 * kId + 8, taken);
    manager.set(16 * kId + 12, returned | is_used_up << 31);
    EXPECT_EQ(kpqParameterBufferGrow(buffer, kContext), 32u);
    EXPECT_EQ(pages[place], 2000u);
    EXPECT_EQ(state(0), kList >> 4 & 0xFFFF'FFFF);
    EXPECT_EQ(state(1), 64 | (kList >> 36) << 28);
    EXPECT_EQ(state(2), taken);
    EXPECT_EQ(state(3), new_returned);
  }
}

TEST_F(GpuPageList, UsedUpBufferStaysUsedUpWithoutNewPages) {
  constexpr u32 kUsedUp = 1u << 31;
  buffer.pages = 32;
  buffer.blocks_taken = ring.write = 1;
  manager.set(16 * kId + 12, kUsedUp);
  EXPECT_EQ(kpqParameterBufferGrow(buffer, kContext), 0u);
  EXPECT_EQ(state(3), kUsedUp);
}

TEST_F(GpuPageList, RebuiltListBeginsWithTheBlockChosenByTheHost) {
  buffer.pages = 64;
  buffer.needs_rebuild = 1;
  ring.write = 1;  // the host provides blocks 2, 3 and 0 of the ring; block 1 is the next one that it writes
  for (const u32 first : {2u, kCount}) {  // kCount is no valid block, so the buffer still begins at block 2
    kpqParameterBufferRebuild(buffer, first, kContext);
    EXPECT_EQ(+buffer.pages, 96u);
    EXPECT_EQ(pages[0], 3000u);
    EXPECT_EQ(pages[64], 1000u);
    EXPECT_EQ(+buffer.needs_rebuild, 0u);
    EXPECT_EQ(state(3), 0u);
  }
}

// The firmware only reads blocks that exist, and only adds pages that fit into the list, regardless of the host's
// values.
TEST_F(GpuPageList, AddsOnlyPagesForWhichTheListHasSpace) {
  const struct {
    u32 taken, write, pages;
    bool is_mapped;
    u32 added;
  } cases[] = {{0, 1, 0, false, 0},  {0, kCount, 0, true, 0}, {kCount, 1, 0, true, 0},
               {0, 3, 32, true, 64}, {0, 3, 33, true, 32},    {0, 1, ~0u, true, 0}};
  for (const auto& [taken, write, listed, mapped, added] : cases) {
    SCOPED_TRACE(testing::Message() << taken << " " << write << " " << listed);
    is_mapped = mapped;
    buffer.blocks_taken = taken;
    buffer.pages = listed;
    ring.write = write;
    EXPECT_EQ(kpqParameterBufferGrow(buffer, kContext), added);
    EXPECT_EQ(pages[kRoom], 0u);
  }
}
}  // namespace
