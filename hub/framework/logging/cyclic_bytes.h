// Bytes whose end is followed by their beginning.
#pragma once
#include <algorithm>
#include <span>

#include "common/types.h"

struct CyclicBytes {
  std::byte* data = nullptr;
  u32 capacity = 0;

  u32 after(u32 at, u32 size) const { return (at + size) % capacity; }
  u32 distance(u32 from, u32 to) const { return (to + capacity - from) % capacity; }

  void write(u32 at, std::span<const std::byte> from) const {
    const u64 first = std::min<u64>(capacity - at, from.size());
    std::ranges::copy(from.first(first), data + at);
    std::ranges::copy(from.subspan(first), data);
  }
  void read(u32 at, std::span<std::byte> to) const {
    const u64 first = std::min<u64>(capacity - at, to.size());
    std::copy_n(data + at, first, to.begin());
    std::copy_n(data, to.size() - first, to.begin() + static_cast<s64>(first));
  }
  template <typename T>
  T read_as(u32 at, u32 size = sizeof(T)) const {
    T value{};
    read(at, std::as_writable_bytes(std::span(&value, 1)).first(size));
    return value;
  }
  void clear(u32 at, u32 size) const {
    const u32 first = std::min(capacity - at, size);
    std::fill_n(data + at, first, std::byte{});
    std::fill_n(data, size - first, std::byte{});
  }
};
