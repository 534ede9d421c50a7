// A section in our own memory, out of the host's reach.
#pragma once
#include <memory>

#include "common/memory_view.h"
#include "neural/framework/memory/heap.h"

class SectionCopy {
 public:
  // Of its beginning. Nothing: there is no memory for so much.
  MemoryView take(const MemoryView& section, u64 size) {
    size = std::min(size, section.size());
    bytes_.reset(static_cast<u8*>(_zqmMalloc(size)));
    if (!bytes_) return {};
    section.read(0, bytes_.get(), size);
    return {bytes_.get(), size};
  }
  void release() { bytes_.reset(); }
  template <typename T>
  void write(const T& value) {  // at its beginning
    std::memcpy(bytes_.get(), &value, sizeof value);
  }

 private:
  struct Free {
    void operator()(u8* bytes) const { _zqmFree(bytes); }
  };
  std::unique_ptr<u8[], Free> bytes_;
};
