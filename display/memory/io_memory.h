// A buffer that this firmware shares with the display's hardware. It is released when the object is destroyed.
//
//   IoMemory table;
//   if (iomem_alloc(table, size, kCached, kDeviceAccessible) != GXV_OK) ...
//   stream.write(TableAddress{table.device_address()});
#pragma once
#include "display/memory/memory.h"
#include "display/protocol/status.h"

class IoMemory {
 public:
  IoMemory() = default;
  // Refers to memory that belongs to another object and is not released by this one.
  IoMemory(std::span<u8> bytes, u64 device_address) : bytes_(bytes), device_address_(device_address) {}
  IoMemory(IoMemory&& other) noexcept { *this = std::move(other); }
  IoMemory& operator=(IoMemory&& other) noexcept;
  ~IoMemory() { iomem_free(); }

  std::span<u8> bytes() const { return bytes_; }
  template <typename T>
  std::span<T> as() const {
    return {reinterpret_cast<T*>(bytes_.data()), bytes_.size() / sizeof(T)};
  }
  u32 size() const { return static_cast<u32>(bytes_.size()); }
  u64 device_address() const { return device_address_; }
  // Returns 0 if the memory was not allocated by the host.
  u32 host_handle() const { return descriptor_ ? descriptor_->handle() : 0; }
  explicit operator bool() const { return !bytes_.empty(); }

  void clean_cache() const;       // makes data that this core has written visible to the hardware
  void invalidate_cache() const;  // makes data that the hardware has written visible to this core
  void clean_and_invalidate_cache() const;

  void iomem_free();

 private:
  friend GXVStatus iomem_alloc(IoMemory& memory, u32 size, bool is_cached, bool is_device_accessible);

  std::span<u8> bytes_{};
  u64 device_address_ = 0, mapping_ = 0;
  Ref<GXV::BufferDescriptor> descriptor_;
};

constexpr bool kCached = true, kDeviceAccessible = true;
GXVStatus iomem_alloc(IoMemory& memory, u32 size, bool is_cached = kCached,
                      bool is_device_accessible = false);

// Allocates buffers from a given block of memory, one behind the other. They are valid as long as the allocator exists.
class MemBlockAllocator {
 public:
  explicit MemBlockAllocator(Ref<KSQMemoryMap> block) : block_(std::move(block)) {}
  GXVStatus iomem_alloc(IoMemory& memory, u32 size);  // the display's hardware can access the memory

 private:
  Ref<KSQMemoryMap> block_;
  u64 used_ = 0;
};

// Allocates memory in the block, or from the host if the block is null.
inline GXVStatus iomem_alloc(IoMemory& memory, u32 size, MemBlockAllocator* block) {
  return block ? block->iomem_alloc(memory, size) : iomem_alloc(memory, size, kCached, kDeviceAccessible);
}
