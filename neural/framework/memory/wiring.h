// Maps memory in whole pages: the host's memory uncached, so that both sides see each other's writes at once, and heaps
// cached and permanently.
#pragma once
#include <cstddef>

#include "kernel/memory/cache.h"
#include "kernel/memory/page.h"
#include "kernel/status.h"

struct _sMemInfo {
  enum Type : u32 { kNothing, kHostMemory, kHeap } type;
  enum CacheMode : u32 { kUncached, kCached } cache_mode;
};

void _zqmMMUInit(bool);  // the argument enables error messages
KSQ_status _zqmMMUWire(const void* virtualAddr, const void* physicalAddr, std::size_t length,
                       const _sMemInfo* info);
KSQ_status _zqmMMUUnwire(const void* virtualAddr, std::size_t length, const _sMemInfo* info);
// Reduces a heap to its whole pages and returns their start; null: there are none.
void* _zqmMMUGetHeapVirtualAddress(void** base, std::size_t* length);
constexpr u64 _zqmMMUGetPageSize() { return kPageSize; }
inline u32 _zqmMMUGetCacheLineSize() { return KSQ_cache_get_line_size(); }
