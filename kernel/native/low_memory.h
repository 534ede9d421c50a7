// Physical addresses for devices whose registers and descriptors cannot hold the PC's 64-bit addresses. The chip maps
// them to the memory that the test has allocated.
#pragma once
#include <map>
#include <stdexcept>

#include "kernel/native/chip.h"

class ChipWithLowAddresses : public NativeChip {
 public:
  ChipWithLowAddresses() { mappings().clear(); }

  // Returns addresses in different parts of 4 GB, so that a test fails if a driver mixes up their upper halves.
  static u64 physical(const void* address) {
    const u64 full = reinterpret_cast<u64>(address), part = mappings().size() % 16;
    const u64 low = part << 32 | static_cast<u32>(full + (part << 28));
    mappings()[low] = full;
    return low;
  }
  void read_memory(u64 address, std::span<std::byte> to) const override {
    NativeChip::read_memory(find(address), to);
  }
  void write_memory(u64 address, std::span<const std::byte> from) override {
    NativeChip::write_memory(find(address), from);
  }

 private:
  static std::map<u64, u64>& mappings() {
    static std::map<u64, u64> addresses;
    return addresses;
  }
  static u64 find(u64 address) {
    constexpr u64 kMaxDistance = 1 << 20;
    const auto next = mappings().upper_bound(address);
    if (next == mappings().begin() || address - std::prev(next)->first >= kMaxDistance)
      throw std::runtime_error("a device accesses an address that physical() did not return");
    const auto [low, full] = *std::prev(next);
    return full + (address - low);
  }
};
