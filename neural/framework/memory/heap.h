// The application's own heap, used by `new`: the memory after the image, and memory that the host adds. When it is
// exhausted, the kernel's heap is used.
#pragma once
#include <cstddef>

#include "kernel/status.h"

extern "C" {
// Must be called before the first `new`; a part of the memory goes to the kernel's heap.
KSQ_status _zqmHeapInit(void* base, std::size_t size);
KSQ_status _zqmHeapAddExtra(void* base, std::size_t size);

// Returns null if both heaps are exhausted.
void* _zqmMalloc(std::size_t size);
void* _zqmCalloc(std::size_t count, std::size_t size);  // returns zeroed memory
void* _zqmAlignedAlloc(std::size_t alignment, std::size_t size);
void _zqmFree(void* block);  // accepts blocks of either heap, and null

std::size_t _zqmHeapSize();
std::size_t _zqmHeapfree();
bool checkPtrInMyMemoryRange(const void* address, std::size_t length);
}
