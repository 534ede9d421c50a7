// Memory that another processor may change at any time. Data is always copied before it is used, so that the values
// that were checked are the values that are used.
#pragma once
#include <algorithm>
#include <cstring>

#include "common/types.h"

class MemoryView {
 public:
  constexpr MemoryView() = default;
  MemoryView(const void* start, u64 size) : start_(static_cast<const u8*>(start)), size_(size) {}

  explicit operator bool() const { return size_; }
  u64 size() const { return size_; }

  // Copies a range; bytes behind the end are read as 0.
  void read(u64 offset, void* to, u64 size) const {
    const u64 there = available_bytes(offset, size);
    if (there) std::memcpy(to, start_ + offset, there);
    if (there < size) std::memset(static_cast<u8*>(to) + there, 0, size - there);
    prevent_second_read();
  }
  template <typename T>
  T read(u64 offset = 0) const {
    T value;
    if (available_bytes(offset, sizeof value) == sizeof value) {
      std::memcpy(&value, start_ + offset, sizeof value);  // no function call, since the size is constant
      prevent_second_read();
    } else {
      read(offset, &value, sizeof value);
    }
    return value;
  }
  // Returns a part of the memory. The part is shorter than `size` if it would exceed the end.
  MemoryView subview(u64 offset, u64 size) const {
    const u64 there = available_bytes(offset, size);
    return there ? MemoryView(start_ + offset, there) : MemoryView();
  }

 protected:
  u64 available_bytes(u64 offset, u64 size) const {  // number of available bytes of a range
    return offset < size_ ? std::min(size, size_ - offset) : 0;
  }
  // Forces the compiler to use the copied data instead of reading the memory again.
  static void prevent_second_read() { asm volatile("" ::: "memory"); }

  const u8* start_ = nullptr;
  u64 size_ = 0;
};

// Copies a record from memory that another processor may change at any time.
template <typename T>
T copy_shared_record(const T& record) {
  return MemoryView(&record, sizeof record).read<T>();
}
