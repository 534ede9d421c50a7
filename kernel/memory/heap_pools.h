// Provides memory for the kernel heap.
#pragma once
#include <cstddef>

#include "kernel/memory/heap.h"

// Maps physical memory, separated from all other pools: adjacent pools would be merged, and a buffer that spans two of
// them would not be physically contiguous. Returns 0 if there is no room.
u64 map_heap_pool(u64 physical, u64 size);

// An additional pool, used in the release configuration. It is set before the image starts, by the loader or by an
// image that defines the record.
struct LocalBootConfiguration {
  u64 heap_base;  // virtual address; the memory is already mapped when the image starts
  u32 heap_size;
  u32 reserved;
  u32 random_pages;  // the pools are moved by a random number of pages, less than this value; 0: they are not moved
};
static_assert(offsetof(LocalBootConfiguration, random_pages) == 16);
extern "C" LocalBootConfiguration _ksq_local_boot_config;

void add_boot_pools(KSQHeap& heap);
