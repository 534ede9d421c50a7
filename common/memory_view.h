// Memory that somebody else may write at any time. It is only copied from: what is judged is what is used.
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

  // There are zeros behind the end.
  void read(u64 offset, void* to, u64 size) const {
    const u64 there = room(offset, size);
    if (there) std::memcpy(to, start_ + offset, there);
    std::memset(static_cast<u8*>(to) + there, 0, size - there);
    asm volatile("" ::: "memory");  // the compiler must not look there again
  }
  template <typename T>
  T read(u64 offset = 0) const {
    T value;
    read(offset, &value, sizeof value);
    return value;
  }
  // As much of it as there is.
  MemoryView part(u64 offset, u64 size) const {
    const u64 there = room(offset, size);
    return there ? MemoryView(start_ + offset, there) : MemoryView();
  }

 protected:
  u64 room(u64 offset, u64 size) const {  // how much of it there is
    return offset < size_ ? std::min(size, size_ - offset) : 0;
  }

  const u8* start_ = nullptr;
  u64 size_ = 0;
};

// A record of such memory, of which there is all.
template <typename T>
T copy_once(const T& record) {
  return MemoryView(&record, sizeof record).read<T>();
}
