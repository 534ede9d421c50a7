// The regions of the virtual address space and the mappings carved from them. For threads.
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
  KSQ_VM_STATIC_5 = 5,  // nothing is allocated from 5 and 6
  KSQ_VM_STATIC_6 = 6,
  KSQ_VM_CODE = 7,
  KSQ_VM_DATA = 8,
  KSQ_VM_REGIONS
};

// The virtual address, with the physical one's offset in its page, or 0. Mapping the same range with the same
// attributes again shares the first mapping.
u64 _ksq_vm_map_in_region(u32 region, u64 physical, u64 size, u32 attributes);
u64 _ksq_vm_map_device_memory(u64 physical, u64 size);
u64 KSQ_vm_map_memory(u64 physical, u64 size);  // host memory for local reading and writing

// Pages that nobody else gets and that their user maps himself.
u64 KSQ_vm_allocate_virtual_space(u32 region, u64 size);

// Gives back any of these, or a part of it: a kernel status, or that somebody else still uses it.
constexpr u32 KSQ_VM_STILL_USED = 4;
u32 _ksq_vm_unmap_memory(u64 address, u64 size);

KSQ_status KSQ_vm_virt_to_phys(const void* address, u64* physical);
u64 KSQ_vm_virt_to_phys(const void* address);  // or kNotMapped
bool _ksq_vm_is_readable(u64 address);         // normal write-back memory
bool _ksq_vm_is_executable(u64 address);

// All pages in use, for the crash log.
void _ksq_vm_for_each_mapping(void (*visit)(void* context, u32 region, u64 address, u64 pages),
                              void* context);

// Maps a stack into the middle of a window of 128 KB or more, so that an overflow faults. The new base, or the old one when
// the stack does not fill whole pages or there is no room.
u64 _ksq_stack_guard_remap(u64 stack_base, u64 size);
void _ksq_stack_guard_release(u64 stack_base, u64 size);  // of the new base; the memory stays where it was before

// Where the regions lie, other than those of the image itself. An image may define it; without, the kernel
// divides the address space.
struct KSQ_vm_range {
  u32 region;
  u64 start, end;
};
extern std::span<const KSQ_vm_range> _ksq_vm_configuration;

// Adds pages to a region. Those in use from the start are mapped by others.
KSQ_status _ksq_vm_setup_region(u32 region, VirtualPage base, u64 pages, bool in_use);
void _ksq_vm_init();  // once, by the bootstrap
