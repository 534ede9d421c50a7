// Allocates records in memory that host and GPU firmware share, and determines their firmware addresses.
#pragma once
#include <algorithm>
#include <functional>

#include "gpu/protocol/layout.h"
#include "host/session.h"

namespace host {

template <typename T>
struct SharedRecord {
  T* record = nullptr;
  u64 address = 0;

  T* operator->() const { return record; }
  SharedRecord operator[](u32 index) const { return {record + index, address + index * sizeof(T)}; }
  operator GpuPointer<T>() const { return {address}; }
  template <typename Member>
  SharedRecord<Member> member(Member& member) const {
    return {&member, address_of(member)};
  }
  template <typename Member>
  u64 address_of(const Member& member) const {
    return address +
           static_cast<u64>(reinterpret_cast<const char*>(&member) - reinterpret_cast<const char*>(record));
  }
};

class SharedMemoryPool {
 public:
  struct Range {
    std::span<std::byte> bytes;
    u64 firmware_address;
  };
  explicit SharedMemoryPool(std::function<Range(u64 size)> allocate_range)
      : allocate_range_(std::move(allocate_range)) {}

  template <typename T>
  SharedRecord<T> add(u64 count = 1) {
    const Range range = allocate(count * sizeof(T));
    return {reinterpret_cast<T*>(range.bytes.data()), range.firmware_address};
  }

 private:
  static constexpr u64 kAlignment = 64, kMinRangeSize = 1 << 20;

  Range allocate(u64 size) {
    size = (size + kAlignment - 1) / kAlignment * kAlignment;
    if (size > free_.bytes.size()) free_ = allocate_range_(std::max(size, kMinRangeSize));
    const Range allocated{free_.bytes.first(size), free_.firmware_address};
    free_ = {free_.bytes.subspan(size), free_.firmware_address + size};
    return allocated;
  }

  std::function<Range(u64 size)> allocate_range_;
  Range free_{};
};

}  // namespace host
