// The emulator's whole memory, mapped by the PC as well. Pages that have not been accessed read as zero and use no
// memory.
#pragma once
#include <span>

#include "soc/core/monitor_page.h"

namespace soc {

class SharedMemory {
 public:
  static constexpr u64 kSize = u64{8} << 30, kPageSize = 4096;

  SharedMemory();
  ~SharedMemory();
  SharedMemory(const SharedMemory&) = delete;

  int file() const { return file_; }
  std::byte* at(u64 offset) const { return base_ + offset; }
  SecureMonitorPage& monitor_page() const {
    return *reinterpret_cast<SecureMonitorPage*>(at(kMonitorPageOffset));
  }

  // Returns the next accessed range at or behind the offset, or nothing if there is none.
  std::span<std::byte> next_accessed_range(u64 offset) const;
  void clear(u64 offset);  // clears all memory from the offset on

 private:
  int file_;
  std::byte* base_;
};

}  // namespace soc
