// Page tables: up to two translation spaces, with block mappings where the alignment allows.
#pragma once
#include "kernel/memory/descriptor.h"
#include "kernel/memory/mapping.h"
#include "kernel/memory/page.h"
#include "kernel/status.h"

struct TranslationSpace {
  u64* top_table = nullptr;
  u32 top_shift = 0;  // 30: entries of 1 GB, 21: of 2 MB (with 4 KB pages)
  VirtualPage base{};
  u64 pages = 0;

  u64 offset(VirtualPage page) const { return static_cast<u64>(page) - static_cast<u64>(base); }
};
extern TranslationSpace _ksq_lower_space, _ksq_upper_space;

KSQ_status KSQ_mmu_map(PhysicalPage physical, VirtualPage page, u64 count, u32 attributes);
KSQ_status _ksq_mmu_map_descriptor(PhysicalPage physical, VirtualPage page, u64 count, Descriptor leaf);
// Whether there are tables left for it: who maps without them stops the image. For lengths from outside.
bool _ksq_mmu_has_tables(PhysicalPage physical, VirtualPage page, u64 count);
KSQ_status KSQ_mmu_unmap(VirtualPage page, u64 count);
KSQ_status _ksq_mmu_protect(VirtualPage page, u64 count, u32 attributes);  // keeps the output addresses
u64 KSQ_mmu_virt_to_phys(VirtualPage page);                                // or kNotMapped
u32 _ksq_mmu_get_attributes(VirtualPage page, u64* physical = nullptr);    // 0 when not mapped

// For the bootstrap: takes over the tables that the start-up code has made, and adds the upper space if there is one.
// The data segment lies `data_slide` bytes above its virtual addresses.
void _ksq_mmu_init(u64 data_slide);
void _ksq_mmu_init_space(TranslationSpace* space, u64 base, u32 size_log2);
u64* _ksq_mmu_alloc_table();
TranslationSpace* _ksq_mmu_space_for_range(VirtualPage page, u64 count);
void _ksq_mmu_set_mair_device_attr(bool write_back);  // what KSQ_MAP_TRANSIENT means from here on
