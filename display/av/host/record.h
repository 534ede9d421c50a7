// A command between the host and a service of a link. Host and firmware write into the same record: it comes with the
// question and goes back with the answer. Behind its header are fields, one in each slot of 16 bytes, the last of which
// may go on to the end.
#pragma once
#include <cstring>
#include <span>

#include "common/io_status.h"

constexpr u16 kAvRecordPacket = 0xC0;

struct AVRecordHeader {
  enum Flag : u16 { kVariable = 1, kReport = 2 };  // longer than usual; wants no answer
  static constexpr u32 kMagic = 0x6970'6378;

  u16 unused = 0;
  u16 flags = 0;
  u32 index = 0;  // of the command, or the report
  u32 size = 0;   // of all that follows this header
  u32 magic = kMagic;
  u8 more[48]{};
};
static_assert(sizeof(AVRecordHeader) == 64);

class AVRecord {
 public:
  static constexpr u32 kSlot = 16;

  explicit AVRecord(std::span<std::byte> fields) : fields_(fields) {}  // behind the header

  // What is not there reads as 0 and is not written.
  template <typename T>
  T get(u32 slot) const {
    T value{};
    if (has(slot, sizeof value)) std::memcpy(&value, fields_.data() + slot * kSlot, sizeof value);
    return value;
  }
  template <typename T>
  void set(u32 slot, const T& value) {
    if (has(slot, sizeof value)) std::memcpy(fields_.data() + slot * kSlot, &value, sizeof value);
  }

  // So many bytes from a slot on; none at all if there are fewer.
  std::span<std::byte> data(u32 slot, u64 length) const {
    return has(slot, length) ? fields_.subspan(slot * kSlot, length) : std::span<std::byte>{};
  }
  bool has(u32 slot, u64 length) const {
    const u64 start = u64{slot} * kSlot;
    return start <= fields_.size() && length <= fields_.size() - start;
  }

 private:
  std::span<std::byte> fields_;
};
