#include "gpu/hardware/page_walk.h"

#include <gtest/gtest.h>

#include <map>

namespace {
// A page table format: 16 KB pages, 64 MB per first-level entry, and second-level tables of 8 KB. The addresses in
// first-level entries are shifted.
GpuInitData format() {
  GpuInitData data{};
  data.table_levels[0] = {.output_from = 8, .output_to = 14, .index_shift = 26, .output = 0xFFFF'FF00};
  data.table_levels[1] = {
      .entry_size = 8, .index_shift = 20, .valid = 1, .output = 0xFF'FFFF'C000, .index = 0x3F0'0000};
  data.table_levels[2] = {
      .entry_size = 8, .index_shift = 14, .valid = 1, .output = 0xFF'FFFF'C000, .index = 0xF'C000};
  return data;
}

TEST(GpuPageTables, TranslateAnAddressThroughAllLevels) {
  constexpr u64 kRoot = 0x9'0000'0000, kAddress = (u64{5} << 26) + (u64{3} << 20) + (u64{9} << 14) + 0x123;
  std::map<u64, u64> memory{
      {kRoot + 5 * 4, 0x0102'0300 | 0x7},  // 0x4080'C000 in units of 64 bytes, plus flag bits
      {0x4080'C000 + 3 * 8, 0x9'1234'4000 | 1},
      {0x9'1234'4000 + 9 * 8, 0x8'7654'8000 | 0x403},
  };
  const auto read = [&](u64 address, u64 size) {
    EXPECT_EQ(size, address < kRoot + kFirstLevelTableSize && address >= kRoot ? 4u : 8u);
    return memory[address];
  };
  EXPECT_EQ(translate_gpu_page(format(), kRoot, kAddress, read), 0x8'7654'8000u);
  EXPECT_EQ(translate_gpu_page(format(), kRoot, kAddress + (u64{1} << 14), read), kNoGpuPage);
  EXPECT_EQ(translate_gpu_page(format(), kRoot, kAddress + (u64{1} << 20), read), kNoGpuPage);
  EXPECT_EQ(translate_gpu_page(format(), kRoot, u64{4096} << 26, read), kNoGpuPage)
      << "behind the first table";
}
}  // namespace
