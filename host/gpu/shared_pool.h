// Allocates records in memory that host and GPU firmware share, and determines their firmware addresses.
#pragma once
#include <algorithm>
#include <functional>

#include "gpu/protocol/layout.h"
#include "host/session.h"

namespace host {

template <typename T>
struct Placed {
  T* record = nullptr;
  u64 address = 0;

  T* operator->() const { return record; }
  Placed operator[](u32 index) const { return {record + index, address + index * sizeof(T)}; }
  operator GpuPointer<T>() const { return {address}; }
  template <typename Member>
  Placed<Member> part(Member& member) const {
    return {&member, address_of(member)};
  }
  template <typename Member>
  u64 address_of(const Member& member) const {
    return address +
           static_cast<u64>(reinterpret_cast<const char*>(&member) - reinterpret_cast<const char*>(record));
  }
};

class SharedPool {
 public:
  struct Stretch {
    std::span<std::byte> bytes;
    u64 firmware_address;
  };
  explicit SharedPool(std::function<Stretch(u64 size)> more) : more_(std::move(more)) {}

  template <typename T>
  Placed<T> add(u64 count = 1) {
    const Stretch place = take(count * sizeof(T));
    return {reinterpret_cast<T*>(place.bytes.data()), place.firmware_address};
  }

 private:
  static constexpr u64 kAlignment = 64, kStretch = 1 << 20;

  Stretch take(u64 size) {
    size = (size + kAlignment - 1) / kAlignment * kAlignment;
    if (size > rest_.bytes.size()) rest_ = more_(std::max(size, kStretch));
    const Stretch taken{rest_.bytes.first(size), rest_.firmware_address};
    rest_ = {rest_.bytes.subspan(size), rest_.firmware_address + size};
    return taken;
  }

  std::function<Stretch(u64 size)> more_;
  Stretch rest_{};
};

}  // namespace host
