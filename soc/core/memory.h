// What of the emulator's memory the firmware sees at which physical address.
#pragma once
#include <map>
#include <span>

#include "soc/core/shared_memory.h"

namespace soc {

class Memory {
 public:
  explicit Memory(const SharedMemory& shared) : shared_(shared) {}

  // Memory at physical addresses below 2^40, in units of 2 MiB; at any time. Untouched pages cost nothing.
  std::span<std::byte> add(u64 address, u64 size);
  // The bytes behind a physical address; empty unless all of them are memory.
  std::span<std::byte> find(u64 address, u64 size) const;

 private:
  void map_block(u64 address, u64 offset);

  const SharedMemory& shared_;
  u64 used_ = kFreeOffset, tables_ = 0;
  std::map<u64, std::span<std::byte>> regions_;
};

}  // namespace soc
