// Manages the pages of a virtual address region as a list of blocks in address order, each free or in use.
#pragma once
#include "kernel/memory/page.h"
#include "kernel/status.h"

struct FreeRangeBlock {
  VirtualPage base;
  u64 pages;
  u32 users;       // 0: free
  u64 used_pages;  // sum over all users, whose ranges may overlap
  // Attributes with which these pages are mapped; several users can share the mapping. 0: the pages were only reserved,
  // and their user maps them itself.
  u32 attributes;
  PhysicalPage physical;
  FreeRangeBlock* next;
  FreeRangeBlock* previous;

  VirtualPage end() const { return base + pages; }
  bool is_free() const { return users == 0; }
  bool contains(VirtualPage page, u64 count) const { return base <= page && page + count <= end(); }
};

class Region {
 public:
  VirtualPage base{};
  u64 pages = 0;
  FreeRangeBlock* first = nullptr;

  bool contains(VirtualPage page, u64 count) const { return base <= page && page + count <= base + pages; }
  bool overlaps(VirtualPage page, u64 count) const;

  // Adds pages that are free (`users` is 0) or have one user (1). They must not overlap the region's pages.
  KSQ_status add(VirtualPage page, u64 count, u32 users);

  // Reserves a block with `count` pages from the smallest free block that is large enough. Returns null if there are
  // not enough pages or no memory.
  FreeRangeBlock* allocate(u64 count);
  FreeRangeBlock* find(VirtualPage page, u64 count) const;  // returns the block that contains the pages
  FreeRangeBlock* find_mapping(PhysicalPage page, u64 count, u32 attributes) const;

  // Releases pages of a block. Returns KSQ_ST_NO_MEMORY if the block must be split and there is no memory for the new
  // record.
  KSQ_status release(FreeRangeBlock* block, VirtualPage page, u64 count);

 private:
  bool split(FreeRangeBlock* block, u64 count);
  void merge_with_next(FreeRangeBlock* block);
};
