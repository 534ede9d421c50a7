#include "soc/core/memory.h"

#include <stdexcept>

namespace soc {
namespace {

constexpr u64 kBlock = 2 << 20, kRootSize = 0x2000, kTableSize = 0x1000;

// The tables with an entry for each page begin at this offset in the shared memory. The core's memory lies before them.
constexpr u64 kPageTables = 0xBF00'0000;

constexpr u64 kTable = 3;           // descriptor of a next-level table
constexpr u64 kPlainBlock = 0x7FD;  // normal memory, readable and writable, with the access flag set

}  // namespace

std::span<std::byte> Memory::add(u64 address, u64 size) {
  if (address % kBlock || size % kBlock || address + size > u64{1} << 40)
    throw std::runtime_error("memory comes in units of 2 MiB below 2^40");
  if (used_ + size > (in_pages_ ? kPageTables : SharedMemory::kSize))
    throw std::runtime_error("the core's memory is full");
  for (u64 at = 0; at < size; at += kBlock) map_block(address + at, used_ + at);
  const std::span bytes(shared_.at(used_), size);
  used_ += size;
  regions_[address] = bytes;
  return bytes;
}

void Memory::map_block(u64 address, u64 offset) {
  u64* const root = reinterpret_cast<u64*>(shared_.at(kTablesOffset));
  u64& gigabyte = root[address >> 30];
  if (!gigabyte) gigabyte = new_table();
  u64& block = table(gigabyte)[address / kBlock % 512];
  if (block) throw std::runtime_error("two memories at the same address");
  block = in_pages_ ? new_table() : (kMemory + offset) | kPlainBlock;
}

u64 Memory::new_table() {
  const u64 start = in_pages_ ? kPageTables : kTablesOffset + kRootSize;
  return (kMemory + start + kTableSize * tables_++) | kTable;
}

u64* Memory::table(u64 entry) const {
  return reinterpret_cast<u64*>(shared_.at((entry & ~kTable) - kMemory));
}

u64* Memory::page_entry(u64 address) const {
  const u64 gigabyte = table(kMemory + kTablesOffset)[address >> 30];
  return &table(table(gigabyte)[address / kBlock % 512])[address / SharedMemory::kPage % 512];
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
