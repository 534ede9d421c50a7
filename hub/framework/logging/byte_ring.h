// A ring buffer of bytes.
#pragma once
#include <algorithm>
#include <cstring>
#include <span>

#include "common/types.h"

struct ByteRing {
  std::byte* data = nullptr;
  u32 capacity = 0;

  u32 advance(u32 at, u32 size) const { return (at + size) % capacity; }
  u32 distance(u32 from, u32 to) const { return (to + capacity - from) % capacity; }

  void write(u32 at, std::span<const std::byte> from) const {
    const u64 first = std::min<u64>(capacity - at, from.size());
    copy(data + at, from.data(), first);
    copy(data, from.data() + first, from.size() - first);
  }
  void read(u32 at, std::span<std::byte> to) const {
    const u64 first = std::min<u64>(capacity - at, to.size());
    copy(to.data(), data + at, first);
    copy(to.data() + first, data, to.size() - first);
  }
  template <typename T>
  T read_as(u32 at, u32 size = sizeof(T)) const {
    T value{};
    read(at, std::as_writable_bytes(std::span(&value, 1)).first(size));
    return value;
  }
  void clear(u32 at, u32 size) const {
    const u32 first = std::min(capacity - at, size);
    std::memset(data + at, 0, first);
    std::memset(data, 0, size - first);
  }

 private:
  static void copy(std::byte* to, const std::byte* from, u64 size) {
    if (size) std::memcpy(to, from, size);
  }
};
