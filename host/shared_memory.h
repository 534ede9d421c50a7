// Memory of the host that the coprocessor can reach, and the host's view of any physical address.
#pragma once
#include <cstring>
#include <map>
#include <optional>
#include <stdexcept>

#include "soc/core/core.h"

namespace host {

struct Buffer {
  u64 address = 0;
  std::span<std::byte> bytes;

  // The memory itself, which the coprocessor may change whenever it runs.
  template <typename T>
  T& at(u64 offset = 0) const {
    static_assert(std::is_trivially_copyable_v<T>);
    if (offset > bytes.size() || sizeof(T) > bytes.size() - offset || offset % alignof(T))
      throw std::out_of_range("not inside the shared buffer");
    return reinterpret_cast<T&>(bytes[offset]);
  }
};

class SharedMemory {
 public:
  static constexpr u64 kPage = 16 << 10;  // every coprocessor's pages fit into it

  // Adds this much memory to the core unless it has some there already.
  SharedMemory(soc::Core& core, u64 address, u64 size);

  Buffer allocate(u64 size);  // whole pages of zeros
  void release(const Buffer& buffer);

  // Answers a coprocessor that asks for memory in a BufferWord. What it had is taken back, since it asks anew after
  // every deep sleep. There is no answer to a size that makes no sense.
  static constexpr u64 kLargestLoan = 4 << 20;
  std::optional<u64> lend(u64 request, Buffer& loan);

  // What lies at a physical address, wherever that is; no bytes unless all of them are memory.
  Buffer at(u64 address, u64 size) const { return {address, core_.memory(address, size)}; }

 private:
  soc::Core& core_;
  u64 start_, end_;
  std::map<u64, u64> used_;  // address and size
};

}  // namespace host
