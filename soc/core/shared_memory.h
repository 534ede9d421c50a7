// The emulator's whole memory, mapped by the PC too. Pages that nobody has touched take no room and read zero.
#pragma once
#include <span>

#include "soc/core/doorway.h"

namespace soc {

class SharedMemory {
 public:
  static constexpr u64 kSize = u64{8} << 30, kPage = 4096;

  SharedMemory();
  ~SharedMemory();
  SharedMemory(const SharedMemory&) = delete;

  int file() const { return file_; }
  std::byte* at(u64 offset) const { return base_ + offset; }
  Doorway& doorway() const { return *reinterpret_cast<Doorway*>(at(kDoorwayOffset)); }

  // The touched part that begins at the offset or later; empty behind the last one.
  std::span<std::byte> next_touched(u64 offset) const;
  void clear(u64 offset);  // all from there on reads zero again

 private:
  int file_;
  std::byte* base_;
};

}  // namespace soc
