// How the kernel divides the virtual address space between the regions.
#pragma once
#include <array>

#include "kernel/memory/vm.h"

// In page numbers: the end of the address space has no address.
struct PageRange {
  u64 start, end;
  u64 count() const { return end - start; }
  bool operator==(const PageRange&) const = default;
};
struct RegionPlace {
  u32 region;
  PageRange pages;
  bool operator==(const RegionPlace&) const = default;
};

// The general region follows the image. The others have the other translation space for themselves, or the
// end of the image's if there is no other. A region that finds no room is empty.
std::array<RegionPlace, 6> divide_address_space(u64 image_end, PageRange own, PageRange other);
