// The host's memory. It lies at the same addresses for both sides and is mapped only while somebody uses it.
//
//   const HostMemory buffer(message.address, message.length);
//   if (!buffer) return;                        // the host has no such memory, or has lent it to us for ourselves
//   const auto header = buffer.read<Header>();  // what is judged is what is used: the host may write at any time
#pragma once
#include <cstring>

#include "kernel/memory/mapping.h"

class HostMemory {
 public:
  HostMemory() = default;
  HostMemory(u64 address, u64 size);
  ~HostMemory();
  HostMemory(const HostMemory&) = delete;

  explicit operator bool() const { return size_; }
  u64 size() const { return size_; }

  // Copies. There are zeros behind the end, and nothing is written there.
  void read(u64 offset, void* to, u64 size) const;
  void write(u64 offset, const void* from, u64 size) const;

  template <typename T>
  T read(u64 offset = 0) const {
    T value;
    read(offset, &value, sizeof value);
    return value;
  }
  template <typename T>
  void write(const T& value, u64 offset = 0) const {
    write(offset, &value, sizeof value);
  }

 private:
  u64 room(u64 offset, u64 size) const;  // how much of it there is

  u64 address_ = 0, size_ = 0;
};

// Whether all of it is the host's own, for addresses that go to a device.
bool is_host_memory(u64 address, u64 size);

// What the host has lent us: from here on whole pages of it are nobody's but ours, whatever address a message names.
// False: it is not the host's, or in use.
[[nodiscard]] bool keep_host_memory(u64 address, u64 size, u32 attributes = kMapUncached);
void give_back_host_memory(u64 address, u64 size);
