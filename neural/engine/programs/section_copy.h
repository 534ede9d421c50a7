// A copy of a section in the firmware's own memory, which the host cannot change.
#pragma once
#include <memory>

#include "common/memory_view.h"
#include "neural/framework/memory/heap.h"

class SectionCopy {
 public:
  // Copies the section's first `size` bytes. Returns an empty view if there is not enough memory.
  MemoryView copy_from(const MemoryView& section, u64 size) {
    size = std::min(size, section.size());
    bytes_.reset(static_cast<u8*>(_zqmMalloc(size)));
    if (!bytes_) return {};
    section.read(0, bytes_.get(), size);
    return {bytes_.get(), size};
  }
  void release() { bytes_.reset(); }
  template <typename T>
  void write(const T& value) {  // writes the value at the beginning of the copy
    std::memcpy(bytes_.get(), &value, sizeof value);
  }

 private:
  struct Free {
    void operator()(u8* bytes) const { _zqmFree(bytes); }
  };
  std::unique_ptr<u8[], Free> bytes_;
};
