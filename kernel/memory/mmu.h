// Page tables with up to two translation spaces. Aligned ranges use block mappings.
#pragma once
#include "kernel/memory/descriptor.h"
#include "kernel/memory/mapping.h"
#include "kernel/memory/page.h"
#include "kernel/status.h"

struct AddressSpace {
  u64* top_table = nullptr;
  u32 top_shift = 0;  // 30: entries of 1 GB, 21: of 2 MB (with 4 KB pages)
  VirtualPage base{};
  u64 pages = 0;

  u64 offset(VirtualPage page) const { return static_cast<u64>(page) - static_cast<u64>(base); }
};
extern AddressSpace _ksq_lower_space, _ksq_upper_space;

KSQ_status KSQ_mmu_map(PhysicalPage physical, VirtualPage page, u64 count, u32 attributes);
KSQ_status _ksq_mmu_map_descriptor(PhysicalPage physical, VirtualPage page, u64 count, Descriptor leaf);
// Returns whether there are enough free page tables for a mapping. Call this before mapping a range whose length comes
// from another processor, since a mapping without free tables stops the image.
bool _ksq_mmu_has_tables(PhysicalPage physical, VirtualPage page, u64 count);
KSQ_status KSQ_mmu_unmap(VirtualPage page, u64 count);
KSQ_status _ksq_mmu_protect(VirtualPage page, u64 count, u32 attributes);  // keeps the physical addresses
u64 KSQ_mmu_virt_to_phys(VirtualPage page);  // returns kNotMapped if there is no mapping
u32 _ksq_mmu_get_attributes(VirtualPage page, u64* physical = nullptr);  // returns 0 if there is no mapping

// For the start-up code: takes over its tables, and adds the upper space if there is one. `data_slide` is the offset
// from virtual to physical addresses of the data segment.
void _ksq_mmu_init(u64 data_slide);
void _ksq_mmu_init_space(AddressSpace* space, u64 base, u32 size_log2);
u64* _ksq_mmu_alloc_table();
AddressSpace* _ksq_mmu_space_for_range(VirtualPage page, u64 count);
void _ksq_mmu_set_mair_device_attr(bool write_back);  // sets the attributes of KSQ_MAP_TRANSIENT
