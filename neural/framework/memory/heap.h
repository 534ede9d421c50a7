// The application's own heap, which `new` takes from: the memory behind the image, and what the host adds. When it is
// used up, the kernel's heap serves.
#pragma once
#include <cstddef>

#include "kernel/status.h"

extern "C" {
KSQ_status _zqmHeapInit(void* base,
                        std::size_t size);  // before the first `new`; the kernel's heap gets a share
KSQ_status _zqmHeapAddExtra(void* base, std::size_t size);

// Null when both heaps are used up.
void* _zqmMalloc(std::size_t size);
void* _zqmCalloc(std::size_t count, std::size_t size);  // zeros
void* _zqmAlignedAlloc(std::size_t alignment, std::size_t size);
void _zqmFree(void* block);  // of either heap, or null

std::size_t _zqmHeapSize();
std::size_t _zqmHeapfree();
bool checkPtrInMyMemoryRange(const void* address, std::size_t length);
}
