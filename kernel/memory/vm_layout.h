// Divides the virtual address space into regions.
#pragma once
#include <array>

#include "kernel/memory/vm.h"

// A range of page numbers. Addresses could not express the end of the address space.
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

// The general region follows the image. The other regions use the second translation space if there is one, otherwise
// the end of the image's space. Regions without room are empty.
std::array<RegionPlace, 6> divide_address_space(u64 image_end, PageRange own, PageRange other);
