// Reads the GPU's page tables, which the host writes. They have three levels; GpuInitData describes their format.
#pragma once
#include "gpu/protocol/init_data.h"

constexpr u64 kFirstLevelTableSize = 16 << 10;  // size of the first-level table
constexpr u64 kNoGpuPage = ~u64{0};

// Returns the physical address of the page that contains a GPU address, or kNoGpuPage. Calls `read` with the physical
// address and the size of each table entry.
template <typename Read>
u64 translate_gpu_page(const GpuInitData& format, u64 root, u64 address, const Read& read) {
  const auto output = [](const GpuPageTableLevel& level, u64 entry) {
    return (entry & level.output) << ((level.output_to - level.output_from) & 63);
  };
  const auto place = [=](const GpuPageTableLevel& level) {
    return ((address & level.index) >> (level.index_shift & 63)) * level.entry_size;
  };
  const auto& [first, second, third] = format.table_levels;
  const u64 root_place = (address >> (first.index_shift & 63)) * sizeof(u32);
  if (root_place >= kFirstLevelTableSize) return kNoGpuPage;
  const u64 entry = read(output(first, read(root + root_place, sizeof(u32))) + place(second), sizeof(u64));
  if (!(entry & second.valid)) return kNoGpuPage;
  const u64 page = output(third, read(output(second, entry) + place(third), sizeof(u64)));
  return page ? page : kNoGpuPage;
}
