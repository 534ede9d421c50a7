// Manages the host's memory that is shared with the coprocessor, and gives access to any physical address.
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

  // Accesses the memory itself, which the coprocessor may change whenever it runs.
  template <typename T>
  T& at(u64 offset = 0) const {
    static_assert(std::is_trivially_copyable_v<T>);
    if (offset > bytes.size() || sizeof(T) > bytes.size() - offset || offset % alignof(T))
      throw_out_of_range(offset, sizeof(T));
    return reinterpret_cast<T&>(bytes[offset]);
  }

 private:
  [[noreturn]] void throw_out_of_range(u64 offset, u64 size) const;
};

class SharedMemory {
 public:
  static constexpr u64 kPageSize = 16 << 10;  // a multiple of every coprocessor's page size

  // Adds the memory to the core unless the core already has some at this address.
  SharedMemory(soc::Core& core, u64 address, u64 size);

  Buffer allocate(u64 size);  // returns whole pages, filled with zeros
  void release(const Buffer& buffer);

  // Allocates the memory that a coprocessor requests with the BufferDescriptorWord `request`, and returns the answer.
  // Frees the coprocessor's previous buffer in `buffer`, since it requests a new one after every deep sleep. Returns
  // nothing if the size is invalid.
  static constexpr u64 kMaxAllocationSize = 4 << 20;
  std::optional<u64> allocate_on_request(u64 request, Buffer& buffer);

  // Returns the memory at any physical address. The buffer has no bytes if a part of the range is not memory.
  Buffer at(u64 address, u64 size) const { return {address, core_.memory(address, size)}; }

 private:
  soc::Core& core_;
  u64 start_, end_;
  std::map<u64, u64> used_;  // sizes by address
};

}  // namespace host
