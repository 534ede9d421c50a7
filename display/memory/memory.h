// Memory that the display hardware or the host uses: descriptors say where it lies, and maps lead the firmware to it.
//
//   const auto table = GXV::BufferDescriptor::withOptions(GXV::kReadWrite, 4096, 64);
//   std::memcpy(table->map().data(), values, sizeof values);
//   ... table->address() ...
//
// The host's driver provides buffers once it is there.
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
  // The host's memory, wherever it says: that of its own cache, or any. Null: it cannot be there.
  static Ref<KSQMemoryMap> of_host(u64 address, u64 length);
  static Ref<KSQMemoryMap> of_lent(u64 address, u64 length);
  u32 type_tag() const override { return 'MMAP'; }

  u8* data() const { return data_; }
  u64 address() const { return address_; }  // as the display sees it
  u64 length() const { return length_; }
  std::span<u8> bytes() const { return {data_, length_}; }

  // Who uses memory of the host's takes it before he reads, and gives it back when he has written. False: it is none.
  bool cache_assume();
  bool cache_release();

 private:
  ~KSQMemoryMap() override;

  u64 address_, length_;
  u8* data_ = nullptr;
  KSQ_mc_cookie cookie_ = nullptr;  // of the host's memory
};

namespace GXV {

constexpr u32 kReadWrite = 3;

class MemoryDescriptor : public RefCounted {
 public:
  // Null if the host refuses, or has no driver for the display yet.
  static Ref<MemoryDescriptor> withAddressRange(u64 address, u64 length, u32 options = kReadWrite);
  static constexpr u32 kWithoutHost = 1u << 31;  // it neither knows nor minds
  // A refusal stops the image.
  static Ref<MemoryDescriptor> map_physical(u64 address, u64 length, u32 options);

  MemoryDescriptor(u64 address, u64 length, u32 options, u32 handle = 0)
      : address_(address), length_(length), options_(options), handle_(handle) {}
  u32 type_tag() const override { return 'MDES'; }

  KSQMemoryMap& map(u32 options = kReadWrite);  // always the same
  // For the host, which may have to bring the memory to where it can be reached, and to let it go again.
  GXVStatus prepare(u32 argument = 0) const;
  GXVStatus complete(u32 argument = 0) const;
  u64 address() const { return address_; }
  u64 length() const { return length_; }
  u32 handle() const { return handle_; }  // the host's; 0: it does not know of it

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
                                           u32 alignment);  // null: the same

  using MemoryDescriptor::MemoryDescriptor;
  u32 type_tag() const override { return 'BUFD'; }
};

// Memory that the host lends as long as this lasts: it prepares it, and is told when it can have it back.
class LentMemory {
 public:
  LentMemory(u64 address, u64 length);
  LentMemory(const LentMemory&) = delete;
  ~LentMemory();

  std::span<u8> bytes() const { return map_ ? map_->bytes() : std::span<u8>(); }  // empty: there are none

 private:
  Ref<MemoryDescriptor> descriptor_;
  Ref<KSQMemoryMap> map_;
};

}  // namespace GXV

// A record of the host's, or zeros if it cannot be reached.
template <typename Record>
Record read_host_record(u64 address) {
  Record record{};
  const GXV::LentMemory memory(address, sizeof record);
  if (!memory.bytes().empty()) std::memcpy(&record, memory.bytes().data(), sizeof record);
  return record;
}
