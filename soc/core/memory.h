// What of the emulator's memory the firmware sees at which physical address.
#pragma once
#include <map>
#include <span>

#include "soc/core/shared_memory.h"

namespace soc {

class Memory {
 public:
  Memory(const SharedMemory& shared, bool in_pages) : shared_(shared), in_pages_(in_pages) {}

  // Memory at physical addresses below 2^40, in units of 2 MiB; at any time. Untouched pages cost nothing.
  std::span<std::byte> add(u64 address, u64 size);
  // The bytes behind a physical address; empty unless all of them are memory.
  std::span<std::byte> find(u64 address, u64 size) const;

  u64 offset(u64 address) const;  // in the emulator's memory; 0: there is none
  // For a core with a cache, which maps the pages itself: their entries in the table.
  u64* page_entry(u64 address) const;

 private:
  void map_block(u64 address, u64 offset);
  u64 new_table();
  u64* table(u64 entry) const;

  const SharedMemory& shared_;
  const bool in_pages_;
  u64 used_ = kFreeOffset, tables_ = 0;
  std::map<u64, std::span<std::byte>> regions_;
};

}  // namespace soc
