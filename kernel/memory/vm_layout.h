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
struct RegionPages {
  u32 region;
  PageRange pages;
  bool operator==(const RegionPages&) const = default;
};

// `own` is the translation space that contains the image, and `other` the second one, which may be empty.
// KSQ_VM_GENERAL is the region that follows the image. All other regions are in `other` or, if it is empty, at the end
// of `own`. Regions that do not fit are empty.
std::array<RegionPages, 6> divide_address_space(u64 image_end, PageRange own, PageRange other);
