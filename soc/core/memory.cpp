#include "soc/core/memory.h"

#include <stdexcept>

namespace soc {
namespace {

constexpr u64 kBlockSize = 2 << 20, kRootTableSize = 0x2000, kPageTableSize = 0x1000;

// The tables with an entry for each page begin at this offset in the shared memory. The core's memory lies before them.
constexpr u64 kPageTablesOffset = 0xBF00'0000;

constexpr u64 kTableDescriptor = 3;  // descriptor of a next-level table
constexpr u64 kMemoryBlockDescriptor =
    0x7FD;  // normal memory, readable and writable, with the access flag set

}  // namespace

std::span<std::byte> Memory::add(u64 address, u64 size) {
  if (address % kBlockSize || size % kBlockSize || address + size > u64{1} << 40)
    throw std::runtime_error("memory comes in units of 2 MiB below 2^40");
  if (used_ + size > (in_pages_ ? kPageTablesOffset : SharedMemory::kSize))
    throw std::runtime_error("the core's memory is full");
  for (u64 at = 0; at < size; at += kBlockSize) map_block(address + at, used_ + at);
  const std::span bytes(shared_.at(used_), size);
  used_ += size;
  regions_[address] = bytes;
  return bytes;
}

void Memory::map_block(u64 address, u64 offset) {
  u64* const root = reinterpret_cast<u64*>(shared_.at(kTranslationTablesOffset));
  u64& gigabyte = root[address >> 30];
  if (!gigabyte) gigabyte = allocate_page_table();
  u64& block = table(gigabyte)[address / kBlockSize % 512];
  if (block) throw std::runtime_error("two memories at the same address");
  block = in_pages_ ? allocate_page_table() : (kEmulatorMemoryAddress + offset) | kMemoryBlockDescriptor;
}

u64 Memory::allocate_page_table() {
  const u64 start = in_pages_ ? kPageTablesOffset : kTranslationTablesOffset + kRootTableSize;
  return (kEmulatorMemoryAddress + start + kPageTableSize * tables_++) | kTableDescriptor;
}

u64* Memory::table(u64 entry) const {
  return reinterpret_cast<u64*>(shared_.at((entry & ~kTableDescriptor) - kEmulatorMemoryAddress));
}

u64* Memory::page_table_entry(u64 address) const {
  const u64 gigabyte = table(kEmulatorMemoryAddress + kTranslationTablesOffset)[address >> 30];
  return &table(table(gigabyte)[address / kBlockSize % 512])[address / SharedMemory::kPageSize % 512];
}

u64 Memory::offset(u64 address) const {
  const auto bytes = find(address, 1);
  return bytes.empty() ? 0 : static_cast<u64>(bytes.data() - shared_.at(0));
}

std::span<std::byte> Memory::find(u64 address, u64 size) const {
  auto next = regions_.upper_bound(address);
  if (next == regions_.begin()) return {};
  const auto& [start, bytes] = *--next;
  const u64 offset = address - start;
  if (offset > bytes.size() || size > bytes.size() - offset) return {};
  return bytes.subspan(offset, size);
}

}  // namespace soc
