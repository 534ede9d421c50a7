// Physical addresses for devices whose registers and descriptors cannot hold the PC's 64-bit addresses. The chip maps
// them to the memory that the test has allocated.
#pragma once
#include <map>

#include "kernel/native/chip.h"

class LowMemoryChip : public NativeChip {
 public:
  LowMemoryChip() { known().clear(); }

  static u64 physical(const void* address) {
    const u64 full = reinterpret_cast<u64>(address);
    known()[full & kMask] = full;
    return full & kMask;
  }
  void read_memory(u64 address, std::span<std::byte> to) const override {
    NativeChip::read_memory(find(address), to);
  }
  void write_memory(u64 address, std::span<const std::byte> from) override {
    NativeChip::write_memory(find(address), from);
  }

 private:
  static constexpr u64 kMask = 0xF'FFFF'FFFF;

  static std::map<u64, u64>& known() {
    static std::map<u64, u64> addresses;
    return addresses;
  }
  static u64 find(u64 address) {
    const auto [low, full] = *std::prev(known().upper_bound(address));
    return full + (address - low);
  }
};
