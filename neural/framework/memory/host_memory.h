// A range of the host's memory. Both sides see it at the same address. It is only mapped while it is used.
//
//   const HostMemory buffer(message.address, message.length);
//   if (!buffer) return;                        // not the host's memory, or reserved by reserve_host_memory()
//   const auto header = buffer.read<Header>();  // a copy, since the host may write at any time
#pragma once
#include "common/memory_view.h"
#include "neural/framework/memory/mmu.h"

class HostMemory : public MemoryView {
 public:
  HostMemory() = default;
  // `user` appears in the log; by default, it is the caller's line number.
  HostMemory(u64 address, u64 size, u32 user = __builtin_LINE());
  ~HostMemory();
  HostMemory(const HostMemory&) = delete;

  void clear() const;
  // Writes are cut at the end of the range.
  void write(u64 offset, const void* from, u64 size) const;
  template <typename T>
  void write(const T& value, u64 offset = 0) const {
    write(offset, &value, sizeof value);
  }

 private:
  CMMULogger::Region region_;
};

// Reserves memory that the host has lent to the firmware. Until release_host_memory(), no HostMemory can refer to it.
// Returns false if the memory is not the host's or is in use.
[[nodiscard]] bool reserve_host_memory(u64 address, u64 size, u32 user = __builtin_LINE());
void release_host_memory(u64 address);
