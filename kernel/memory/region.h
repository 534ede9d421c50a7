// The bookkeeping of one virtual region: its pages as blocks in address order, each free or in use.
#pragma once
#include "kernel/memory/page.h"
#include "kernel/status.h"

struct RegionBlock {
  VirtualPage base;
  u64 pages;
  u32 users;       // 0: free
  u32 attributes;  // of a mapping, which others may share; 0 for pages that their user maps himself
  PhysicalPage physical;
  RegionBlock* next;
  RegionBlock* previous;

  VirtualPage end() const { return base + pages; }
  bool is_free() const { return users == 0; }
  bool contains(VirtualPage page, u64 count) const { return base <= page && page + count <= end(); }
};

class Region {
 public:
  VirtualPage base{};
  u64 pages = 0;
  RegionBlock* first = nullptr;

  bool contains(VirtualPage page, u64 count) const { return base <= page && page + count <= base + pages; }
  bool overlaps(VirtualPage page, u64 count) const;

  // Further pages, free or used once, that overlap none of the region's.
  KSQ_status add(VirtualPage page, u64 count, u32 users);

  // All pages of a block, from the smallest free one that is large enough. Null without pages or memory.
  RegionBlock* take(u64 count);
  RegionBlock* find(VirtualPage page, u64 count) const;  // the block that contains them
  RegionBlock* find_mapping(PhysicalPage page, u64 count, u32 attributes) const;

  // Frees pages of a block in use. KSQ_ST_NO_MEMORY: the block would have to be split.
  KSQ_status release(RegionBlock* block, VirtualPage page, u64 count);

 private:
  bool split(RegionBlock* block, u64 count);
  void merge_with_next(RegionBlock* block);
};
