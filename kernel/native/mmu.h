// Shows page tables and cache maintenance to tests.
#pragma once
#include <map>
#include <vector>

#include "kernel/memory/page.h"

struct SimulatedPage {
  PhysicalPage physical;
  u32 attributes;  // 0: no access, but `physical` remains valid
};
extern std::map<VirtualPage, SimulatedPage> native_pages;

struct NativeCacheOperation {
  enum Kind { clean, invalidate, clean_invalidate, instruction_sync } kind;
  u64 address, size;
  bool operator==(const NativeCacheOperation&) const = default;
};
extern std::vector<NativeCacheOperation> native_cache_operations;

extern bool native_transient_memory_is_cached;
extern bool native_has_tables;  // whether there is memory for more translation tables
