// Page numbers. Physical and virtual page numbers have separate types, so that they cannot be confused.
#pragma once
#include "kernel/options.h"

enum class PhysicalPage : u64 {};
enum class VirtualPage : u64 {};

constexpr PhysicalPage physical_page(u64 address) { return PhysicalPage{address / kPageSize}; }
constexpr VirtualPage virtual_page(u64 address) { return VirtualPage{address / kPageSize}; }
inline VirtualPage virtual_page(const void* address) { return virtual_page(reinterpret_cast<u64>(address)); }
constexpr u64 address_of(PhysicalPage page) { return static_cast<u64>(page) * kPageSize; }
constexpr u64 address_of(VirtualPage page) { return static_cast<u64>(page) * kPageSize; }
constexpr PhysicalPage operator+(PhysicalPage page, u64 count) {
  return PhysicalPage{static_cast<u64>(page) + count};
}
constexpr VirtualPage operator+(VirtualPage page, u64 count) {
  return VirtualPage{static_cast<u64>(page) + count};
}

constexpr u64 round_up(u64 value, u64 unit) { return (value + unit - 1) / unit * unit; }
constexpr u64 KSQ_mmu_get_page_size() { return kPageSize; }
constexpr u64 KSQ_mmu_pages_for_size(u64 size) { return round_up(size, kPageSize) / kPageSize; }
inline VirtualPage KSQ_mmu_page_for_ptr(const void* address) { return virtual_page(address); }

// Mappings may only contain physical pages below this number.
constexpr u64 kPhysicalPageCount = (u64{1} << 48) / kPageSize;

constexpr u64 kNotMapped = ~u64{0};  // physical address of unmapped memory
