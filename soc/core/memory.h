// The emulator's memory, shared with the PC, and what of it the firmware sees at which physical address.
#pragma once
#include <map>
#include <span>

#include "soc/core/doorway.h"

namespace soc {

class Memory {
 public:
  Memory();
  ~Memory();
  Memory(const Memory&) = delete;

  // Memory at physical addresses below 2^40, in units of 2 MiB; at any time. Untouched pages cost nothing.
  std::span<std::byte> add(u64 address, u64 size);
  // The bytes behind a physical address; empty unless all of them are memory.
  std::span<std::byte> find(u64 address, u64 size) const;

  Doorway& doorway() const { return *reinterpret_cast<Doorway*>(base_ + kDoorwayOffset); }
  int file() const { return file_; }

  static constexpr u64 kSize = u64{8} << 30;

 private:
  void map_block(u64 address, u64 offset);

  int file_;
  std::byte* base_;
  u64 used_ = kFreeOffset, tables_ = 0;
  std::map<u64, std::span<std::byte>> regions_;
};

}  // namespace soc
