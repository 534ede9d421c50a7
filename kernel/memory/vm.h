// The regions of the virtual address space and the mappings carved from them.
#pragma once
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
};

// The virtual address, with the physical one's offset in its page, or 0. Mapping the same range with the same
// attributes again shares the first mapping.
u64 _ksq_vm_map_in_region(u32 region, u64 physical, u64 size, u32 attributes);
// 0: unmapped. 4: somebody else still uses the mapping.
u32 _ksq_vm_unmap_memory(u64 address, u64 size);
u64 _ksq_vm_map_device_memory(u64 physical, u64 size);
u64 KSQ_vm_map_memory(u64 physical, u64 size);  // host memory for local reading and writing
u64 KSQ_vm_allocate_virtual_space(u32 region, u64 size);
KSQ_status KSQ_vm_virt_to_phys(const void* address, u64* physical);
u64 KSQ_vm_virt_to_phys(const void* address);  // or kNotMapped

void _ksq_vm_init();  // once, by the bootstrap
KSQ_status _ksq_vm_setup_region(u32 region, VirtualPage base, u64 pages, u32 flags);
bool _ksq_vm_is_readable(u64 address);  // normal write-back memory
bool _ksq_vm_is_executable(u64 address);

// Every mapping made so far, for the crash log.
void _ksq_vm_for_each_mapping(void (*visit)(void* context, u32 region, u64 address, u64 pages),
                              void* context);

// A stack mapped into the middle of a 128 KB window, so that an overflow faults. The new base.
u64 _ksq_stack_guard_remap(u64 stack_base, u64 size);
