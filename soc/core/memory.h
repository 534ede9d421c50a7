// Maps parts of the emulator's memory to physical addresses of the firmware.
#pragma once
#include <map>
#include <span>

#include "soc/core/shared_memory.h"

namespace soc {

class Memory {
 public:
  Memory(const SharedMemory& shared, bool in_pages) : shared_(shared), in_pages_(in_pages) {}

  // Adds memory at a physical address below 2^40. The address and the size must be multiples of 2 MiB. Pages use no
  // memory on the PC until they are accessed.
  std::span<std::byte> add(u64 address, u64 size);
  // Returns the bytes at a physical address, or nothing unless the whole range is memory.
  std::span<std::byte> find(u64 address, u64 size) const;

  u64 offset(u64 address) const;  // offset in the emulator's memory, or 0 if the address is not memory
  // Returns the page's entry in the emulator's page tables. Only for cores with a DataCache, which changes these
  // entries; without one, the tables only have entries for blocks of 2 MiB.
  u64* page_table_entry(u64 address) const;

 private:
  void map_block(u64 address, u64 offset);
  u64 allocate_page_table();
  u64* table(u64 entry) const;

  const SharedMemory& shared_;
  const bool in_pages_;
  u64 used_ = kFreeMemoryOffset, tables_ = 0;
  std::map<u64, std::span<std::byte>> regions_;
};

}  // namespace soc
