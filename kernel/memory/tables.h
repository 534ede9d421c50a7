// The memory for translation tables, and the tables of the translation spaces.
#pragma once
#include "kernel/memory/descriptor.h"
#include "kernel/memory/mmu.h"

constexpr u32 kTableIndexBits = kPageShift - 3;  // a table fills a page
constexpr u32 kEntriesPerTable = 1 << kTableIndexBits;

// Tables are allocated in order and never released.
struct PageTableArea {
  u64 base = 0;  // physical address
  u64 pages = 0;
  u64 next = 0;            // index of the next free table
  u64 virtual_offset = 0;  // physical minus virtual address of the tables

  u64* table(u64 physical) const { return reinterpret_cast<u64*>(physical - virtual_offset); }
  u64 physical(const u64* table) const { return reinterpret_cast<u64>(table) + virtual_offset; }
};
extern PageTableArea _ksq_mmu_tables;

// Describes a translation space. It has only as many levels of tables as its size requires.
constexpr AddressSpace address_space_of(u64* top_table, u64 base, u32 size_log2) {
  const u32 levels_below = (size_log2 - kPageShift - 1) / kTableIndexBits;
  return {top_table, kPageShift + levels_below * kTableIndexBits, virtual_page(base),
          (u64{1} << size_log2) / kPageSize};
}
