// Regions of the virtual address space, and mappings in them. Only for threads.
#pragma once
#include <span>

#include "kernel/memory/mapping.h"
#include "kernel/memory/page.h"
#include "kernel/status.h"

enum KSQ_vm_region : u32 {
  KSQ_VM_GENERAL = 0,
  KSQ_VM_DEVICES = 1,
  KSQ_VM_HEAP = 2,
  KSQ_VM_HOST_SHARED = 3,
  KSQ_VM_SPARE = 4,
  KSQ_VM_STATIC_5 = 5,  // no pages are allocated from regions 5 and 6
  KSQ_VM_STATIC_6 = 6,
  KSQ_VM_CODE = 7,
  KSQ_VM_DATA = 8,
  KSQ_VM_REGIONS
};

// Returns the virtual address of `physical`, or 0 on failure. Identical mappings are shared.
u64 _ksq_vm_map_in_region(u32 region, u64 physical, u64 size, u32 attributes);
u64 _ksq_vm_map_device_memory(u64 physical, u64 size);
u64 KSQ_vm_map_memory(u64 physical, u64 size);  // maps host memory, so that the core can read and write it

// Reserves pages that the caller maps itself.
u64 KSQ_vm_allocate_virtual_space(u32 region, u64 size);

// Releases a mapping, reserved pages, or a part of them. Returns a kernel status, or KSQ_VM_STILL_USED if the mapping
// is shared.
constexpr u32 KSQ_VM_STILL_USED = 4;
u32 _ksq_vm_unmap_memory(u64 address, u64 size);

KSQ_status KSQ_vm_virt_to_phys(const void* address, u64* physical);
u64 KSQ_vm_virt_to_phys(const void* address);  // returns kNotMapped if there is no mapping
bool _ksq_vm_is_readable(u64 address);         // returns whether the address is in normal write-back memory
bool _ksq_vm_is_executable(u64 address);

// Visits all pages in use, for the crash log.
void _ksq_vm_for_each_mapping(void (*visit)(void* context, u32 region, u64 address, u64 pages),
                              void* context);

// Moves a stack to the middle of an address range of at least 128 KB, so that an overflow causes a fault. Returns the
// new base, or the old one if the stack does not fill whole pages or there is no room.
u64 _ksq_stack_guard_remap(u64 stack_base, u64 size);
// Unmaps a stack at the address that _ksq_stack_guard_remap has returned. The memory stays mapped at its old address.
void _ksq_stack_guard_release(u64 stack_base, u64 size);

// The address ranges of all regions except KSQ_VM_CODE and KSQ_VM_DATA, which contain the image itself. If the image
// does not define these ranges, the kernel divides the address space.
struct KSQ_vm_range {
  u32 region;
  u64 start, end;
};
extern std::span<const KSQ_vm_range> _ksq_vm_configuration;

// Adds pages to a region. `in_use` tells whether other code has already mapped the pages.
KSQ_status _ksq_vm_setup_region(u32 region, VirtualPage base, u64 pages, bool in_use);
void _ksq_vm_init();  // called once by the start-up code
