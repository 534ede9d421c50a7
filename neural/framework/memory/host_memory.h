// The host's memory. It lies at the same addresses for both sides and is mapped only while somebody uses it.
//
//   const HostMemory buffer(message.address, message.length);
//   if (!buffer) return;                        // the host has no such memory, or has lent it to us for ourselves
//   const auto header = buffer.read<Header>();  // what is judged is what is used: the host may write at any time
#pragma once
#include "common/memory_view.h"
#include "neural/framework/memory/mmu.h"

class HostMemory : public MemoryView {
 public:
  HostMemory() = default;
  HostMemory(u64 address, u64 size, u32 user = __builtin_LINE());  // for the log of what is in use
  ~HostMemory();
  HostMemory(const HostMemory&) = delete;

  void clear() const;
  // Nothing is written behind the end.
  void write(u64 offset, const void* from, u64 size) const;
  template <typename T>
  void write(const T& value, u64 offset = 0) const {
    write(offset, &value, sizeof value);
  }

 private:
  CMMULogger::Region region_;
};

// What the host has lent us: from here on these bytes are nobody's but ours, whatever address a message names. False: they
// are not the host's, or in use.
[[nodiscard]] bool keep_host_memory(u64 address, u64 size, u32 user = __builtin_LINE());
void give_back_host_memory(u64 address);
