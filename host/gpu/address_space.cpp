#include "host/gpu/address_space.h"

namespace host {
namespace {
// Addresses have 39 bits: 3, 11 and 11 for the indices at the three levels, and 14 for the offset in a page.
constexpr u32 kPageBits = 14, kTableIndexBits = 11, kMiddleLevelBits = kPageBits + kTableIndexBits,
              kFirstLevelBits = kMiddleLevelBits + kTableIndexBits;
// Entries of the first level have only 32 bits, so they contain the table's address / 2^12.
constexpr u32 kFirstLevelShift = 12;
constexpr u64 kTableIndexMask = (u64{1} << kTableIndexBits) - 1, kValidBit = 1,
              kOutputAddressMask = ~(kGpuPageSize - 1);
constexpr u64 kFirstGpuAddress = 0x11'0000'0000;
}  // namespace

GpuAddressSpace::GpuAddressSpace(SharedMemory& memory)
    : memory_(memory), first_(memory.allocate(kGpuPageSize)), next_address_(kFirstGpuAddress) {}

void GpuAddressSpace::fill_init_data(GpuInitData& data) {
  data.gpu_page_size = kGpuPageSize;
  data.gpu_page_shift = kPageBits;
  data.table_levels[0] = {
      .output_to = kFirstLevelShift, .index_shift = kFirstLevelBits, .output = 0xFFFF'FFFF};
  data.table_levels[1] = {.entry_size = sizeof(u64),
                          .index_shift = kMiddleLevelBits,
                          .valid = kValidBit,
                          .output = kOutputAddressMask,
                          .index = kTableIndexMask << kMiddleLevelBits};
  data.table_levels[2] = {.entry_size = sizeof(u64),
                          .index_shift = kPageBits,
                          .valid = kValidBit,
                          .output = kOutputAddressMask,
                          .index = kTableIndexMask << kPageBits};
}

u64& GpuAddressSpace::entry_for(u64 gpu_address) {
  const auto add_table = [this] {
    const Buffer table = memory_.allocate(kGpuPageSize);
    return tables_.emplace(table.address, table).first->first;
  };
  u32& first = first_.at<u32>((gpu_address >> kFirstLevelBits) * sizeof(u32));
  if (!first) first = static_cast<u32>(add_table() >> kFirstLevelShift);
  u64& middle = tables_.at(u64{first} << kFirstLevelShift)
                    .at<u64>((gpu_address >> kMiddleLevelBits & kTableIndexMask) * sizeof(u64));
  if (!middle) middle = add_table() | kValidBit;
  return tables_.at(middle & kOutputAddressMask)
      .at<u64>((gpu_address >> kPageBits & kTableIndexMask) * sizeof(u64));
}

u32& GpuAddressSpace::at(u64 gpu_address) {
  const u64 page = entry_for(gpu_address) & kOutputAddressMask;
  return memory_.at(page, kGpuPageSize).at<u32>(gpu_address % kGpuPageSize);
}

GpuAddressSpace::MappedBuffer GpuAddressSpace::add(u64 size) {
  const MappedBuffer added{memory_.allocate(size), next_address_};
  for (u64 offset = 0; offset < added.bytes.size(); offset += kGpuPageSize)
    entry_for(next_address_ + offset) = (added.address + offset) | kValidBit;
  next_address_ += added.bytes.size() + kGpuPageSize;  // leave an unmapped page behind it
  return added;
}

}  // namespace host
