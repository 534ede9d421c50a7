// Memory that is used by the display hardware or the host. Descriptors contain its address, and maps make it accessible
// to the firmware.
//
//   const auto table = GXV::BufferDescriptor::withOptions(GXV::kReadWrite, 4096, 64);
//   std::memcpy(table->map().data(), values, sizeof values);
//   ... table->address() ...
//
// Buffers are provided by the host's driver, so they are only available after it has started.
#pragma once
#include <cstring>
#include <span>

#include "display/library/ref_counted.h"
#include "display/protocol/status.h"
#include "kernel/memory/mc.h"

class KSQMemoryMap : public RefCounted {
 public:
  enum Options : u64 { kReadOnly = 1, kDevice = 0x100, kRemote = 0x700 };

  KSQMemoryMap(u64 address, u64 length, u64 options);
  KSQMemoryMap(u64 address, u64 length, u8* data, KSQ_mc_cookie cookie)
      : address_(address), length_(length), data_(data), cookie_(cookie) {}
  // Maps memory of the host. Returns null if the address is not valid. Only memory from `map_host_memory` supports the
  // cache maintenance below.
  static Ref<KSQMemoryMap> map_host_memory(u64 address, u64 length);
  static Ref<KSQMemoryMap> map_host_descriptor(u64 address, u64 length);
  u32 type_tag() const override { return 'MMAP'; }

  u8* data() const { return data_; }
  u64 address() const { return address_; }  // address as seen by the display
  u64 length() const { return length_; }
  std::span<u8> bytes() const { return {data_, length_}; }

  // Cache maintenance for memory of the host: `cache_assume` must be called before reading, and `cache_release` after
  // writing. They return false for other memory.
  bool cache_assume();
  bool cache_release();

 private:
  ~KSQMemoryMap() override;

  u64 address_, length_;
  u8* data_ = nullptr;
  KSQ_mc_cookie cookie_ = nullptr;  // the kernel's handle for memory of the host
};

namespace GXV {

constexpr u32 kReadWrite = 3;

class MemoryDescriptor : public RefCounted {
 public:
  // Returns null if the host refuses or its display driver has not started yet.
  static Ref<MemoryDescriptor> withAddressRange(u64 address, u64 length, u32 options = kReadWrite);
  static constexpr u32 kMapWithoutHostCall = 1u << 31;  // creates the descriptor without a call to the host
  // Stops the image if the host refuses.
  static Ref<MemoryDescriptor> map_physical(u64 address, u64 length, u32 options);

  MemoryDescriptor(u64 address, u64 length, u32 options, u32 handle = 0)
      : address_(address), length_(length), options_(options), handle_(handle) {}
  u32 type_tag() const override { return 'MDES'; }

  KSQMemoryMap& map(u32 options = kReadWrite);  // always returns the same map
  // Notify the host, which may have to make the memory accessible before it is used, and can release it afterwards.
  GXVStatus prepare(u32 argument = 0) const;
  GXVStatus complete(u32 argument = 0) const;
  u64 address() const { return address_; }
  u64 length() const { return length_; }
  u32 handle() const { return handle_; }  // assigned by the host; 0: the host has no record of this memory

 protected:
  ~MemoryDescriptor() override;

 private:
  const u64 address_, length_;
  const u32 options_, handle_;
  Ref<KSQMemoryMap> map_;
};

class BufferDescriptor : public MemoryDescriptor {
 public:
  static Ref<BufferDescriptor> withOptions(u32 options, u64 capacity,
                                           u32 alignment);  // null if the host refuses

  using MemoryDescriptor::MemoryDescriptor;
  u32 type_tag() const override { return 'BUFD'; }
};

// Gives this firmware access to memory of the host until the object is destroyed. Then the host is notified that the
// access has ended.
class HostMemoryAccess {
 public:
  HostMemoryAccess(u64 address, u64 length);
  HostMemoryAccess(const HostMemoryAccess&) = delete;
  ~HostMemoryAccess();

  // Empty if the memory is not available.
  std::span<u8> bytes() const { return map_ ? map_->bytes() : std::span<u8>(); }

 private:
  Ref<MemoryDescriptor> descriptor_;
  Ref<KSQMemoryMap> map_;
};

}  // namespace GXV

// Reads a record of the host. Returns zeros if it is not accessible.
template <typename Record>
Record read_host_record(u64 address) {
  Record record{};
  const GXV::HostMemoryAccess memory(address, sizeof record);
  if (!memory.bytes().empty()) std::memcpy(&record, memory.bytes().data(), sizeof record);
  return record;
}
