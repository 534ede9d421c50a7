// A command between the host and a service of a link. The answer is written to the same record as the command. The
// header is followed by fields. Each begins in a slot of 16 bytes, and the last one may use all remaining slots.
#pragma once
#include <cstring>
#include <span>

#include "common/io_status.h"

constexpr u16 kAvRecordPacketType = 0xC0;

struct AVRecordHeader {
  // kVariableSize: longer than the command's usual size; kReport: no answer expected.
  enum Flag : u16 { kVariableSize = 1, kReport = 2 };
  static constexpr u32 kMagic = 0x6970'6378;

  u16 unused = 0;
  u16 flags = 0;
  u32 index = 0;  // number of the command or report
  u32 size = 0;   // size of all data after this header
  u32 magic = kMagic;
  u8 more[48]{};
};
static_assert(sizeof(AVRecordHeader) == 64);

class AVRecord {
 public:
  static constexpr u32 kSlotSize = 16;

  explicit AVRecord(std::span<std::byte> fields) : fields_(fields) {}  // the data after the header

  // Missing slots are read as 0 and not written.
  template <typename T>
  T get(u32 slot) const {
    T value{};
    if (has_data(slot, sizeof value)) std::memcpy(&value, fields_.data() + slot * kSlotSize, sizeof value);
    return value;
  }
  template <typename T>
  void set(u32 slot, const T& value) {
    if (has_data(slot, sizeof value)) std::memcpy(fields_.data() + slot * kSlotSize, &value, sizeof value);
  }

  // Returns `length` bytes that begin at a slot, or an empty span if there are fewer.
  std::span<std::byte> data(u32 slot, u64 length) const {
    return has_data(slot, length) ? fields_.subspan(slot * kSlotSize, length) : std::span<std::byte>{};
  }
  bool has_data(u32 slot, u64 length) const {
    const u64 start = u64{slot} * kSlotSize;
    return start <= fields_.size() && length <= fields_.size() - start;
  }

 private:
  std::span<std::byte> fields_;
};
