// The kernel heap. It uses a lock, so only threads may call it.
#pragma once
#include <cstdlib>

#include "kernel/memory/heap.h"

extern KSQHeap* gMemoryAllocator;  // null until the first allocation

extern "C" {
void* malloc(std::size_t size) noexcept;
void* calloc(std::size_t count, std::size_t size) noexcept;
void* realloc(void* address, std::size_t size) noexcept;
void* aligned_alloc(std::size_t alignment, std::size_t size) noexcept;
void free(void* address) noexcept;
}

// Allocates whole pages, which free() releases. Unlike aligned_alloc, leaves the memory before and after the pages
// available to other allocations.
void* _ksq_allocate_pages(u64 size);

KSQ_status KSQ_heap_add_pool(u64 base, u64 size);
KSQ_status _ksq_heap_add_physical_pool(u64 physical, u64 size);
u64 KSQ_heap_free();
u64 KSQ_heap_size();
