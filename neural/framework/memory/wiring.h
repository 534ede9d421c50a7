// How the framework maps memory, in whole pages: the host's so that both sides see at once what the other writes, and
// heaps, which stay.
#pragma once
#include <cstddef>

#include "kernel/memory/cache.h"
#include "kernel/memory/page.h"
#include "kernel/status.h"

struct _sMemInfo {
  enum Type : u32 { kNothing, kHostMemory, kHeap } type;
  enum CacheMode : u32 { kUncached, kCached } cache_mode;
};

void _zqmMMUInit(bool);  // from then on it tells of mistakes
KSQ_status _zqmMMUWire(const void* virtualAddr, const void* physicalAddr, std::size_t length,
                       const _sMemInfo* info);
KSQ_status _zqmMMUUnwire(const void* virtualAddr, std::size_t length, const _sMemInfo* info);
// Cuts a heap to its whole pages; gives where they begin. Null: there are none.
void* _zqmMMUGetHeapVirtualAddress(void** base, std::size_t* length);
constexpr u64 _zqmMMUGetPageSize() { return kPageSize; }
inline u32 _zqmMMUGetCacheLineSize() { return KSQ_cache_get_line_size(); }
