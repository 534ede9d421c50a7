// Which pages of the firmware's address space hold memory of the host: a bit each, for all that the upper translation
// table reaches.
#pragma once
#include "gpu/protocol/init_data.h"

class HostPages {
 public:
  void add(u64 address, u64 size) { set(address, size, true); }
  void remove(u64 address, u64 size) { set(address, size, false); }
  bool has(u64 address, u64 size) const {
    const u64 last = address + size - 1;
    if (address < kStart || last < address) return false;
    const u32 last_page = page_of(last);
    for (u32 page = page_of(address); words_[page / 64] >> page % 64 & 1; ++page)
      if (page == last_page) return true;
    return false;
  }

 private:
  static constexpr u64 kReach = u64{1} << 32, kStart = -kReach;

  static u32 page_of(u64 address) { return static_cast<u32>(address) / static_cast<u32>(kGpuPageSize); }

  void set(u64 address, u64 size, bool on) {
    if (address < kStart) return;
    for (u64 page = (address - kStart) / kGpuPageSize, left = size / kGpuPageSize; left; ++page, --left) {
      const u64 bit = u64{1} << page % 64;
      on ? words_[page / 64] |= bit : words_[page / 64] &= ~bit;
    }
  }

  u64 words_[kReach / kGpuPageSize / 64]{};
};
