// A boundary-tag allocator over up to eight memory pools with one free list in order of size. Not locked: the
// kernel's own instance (malloc.h) and the applications' have their locks around it.
#pragma once
#include "kernel/status.h"

class KSQHeap {
 public:
  static constexpr u64 kMinBlockSize = 32;  // header, two links, footer
  static constexpr u64 kMinPoolBlockSize = 4096;

  KSQ_status addToPool(u64 base, u64 size);
  void* allocateBlock(u64 size);  // null when nothing fits
  void releaseBlock(void* block);
  void* resizeBlock(void* block, u64 size);
  u64 freePoolBytes() const;
  u64 totalBytes() const { return total_; }

 private:
  struct Pool {
    u64 base, size;
  };
  struct Header;
  Pool pools_[8]{};
  u64 pool_count_ = 0;
  u64 total_ = 0;
  Header* smallest_ = nullptr;
};
