// Memory for the kernel heap.
#pragma once
#include <cstddef>

#include "kernel/memory/heap.h"

// Maps physical memory apart from all other pools: adjacent ones would merge, and a buffer across their seam
// would not be continuous for other processors. 0: no room.
u64 map_heap_pool(u64 physical, u64 size);

// A pool besides the image's own heap section, for the release configuration. Filled before the image starts:
// by its loader, or by an image that defines the record itself.
struct LocalBootConfiguration {
  u64 heap_base;  // mapped from the start
  u32 heap_size;
  u32 reserved;
  u32 random_pages;  // the pools move by fewer pages than this; 0: they stay where they are
};
static_assert(offsetof(LocalBootConfiguration, random_pages) == 16);
extern "C" LocalBootConfiguration _ksq_local_boot_config;

void add_boot_pools(KSQHeap& heap);
