// Records which pages of the firmware's address space contain memory of the host. Such memory is always in the top 4
// GB, so there is one bit for each page there.
#pragma once
#include <algorithm>

#include "gpu/protocol/init_data.h"

class HostPages {
 public:
  void add(u64 address, u64 size) { set(address, size, true); }
  void remove(u64 address, u64 size) { set(address, size, false); }
  bool contains(u64 address, u64 size) const {
    const u64 last = address + size - 1;
    if (size - 1 >= kReach || !is_in_top_4_gib_of_address_space(address) || !has_page(page_of(address)))
      return false;
    const bool is_in_one_page = (address ^ last) / kGpuPageSize == 0;
    return is_in_one_page || (last > address && has_page_range(page_of(address), page_of(last)));
  }

 private:
  static constexpr u64 kReach = u64{1} << 32, kStart = -kReach, kPageCount = kReach / kGpuPageSize;

  static u32 page_of(u64 address) { return static_cast<u32>(address) / static_cast<u32>(kGpuPageSize); }

  static bool is_in_top_4_gib_of_address_space(u64 address) { return static_cast<s64>(address) >> 32 == -1; }
  bool has_page(u32 page) const { return words_[page / 64] >> page % 64 & 1; }
  // Out of line, since few of the host's records span several pages.
  [[gnu::noinline]] bool has_page_range(u32 page, u32 last) const {
    while (page != last && has_page(page + 1)) ++page;
    return page == last;
  }

  void set(u64 address, u64 size, bool on) {
    if (address < kStart) return;
    const u64 first = (address - kStart) / kGpuPageSize;
    // The host may send a range that exceeds the address space.
    const u64 end = std::min(first + size / kGpuPageSize, kPageCount);
    for (u64 page = first; page < end; ++page) {
      const u64 bit = u64{1} << page % 64;
      if (on)
        words_[page / 64] |= bit;
      else
        words_[page / 64] &= ~bit;
    }
  }

  u64 words_[kPageCount / 64]{};
};
