// A boundary-tag allocator over up to eight memory pools with one free list in order of size. Not locked: the
// kernel's own instance (malloc.h) and the applications' have their locks around it.
//
// Every block begins with a header word and is a multiple of 8 bytes long. What is handed out lies behind the header.
#pragma once
#include "kernel/status.h"

class KSQHeap {
 public:
  static constexpr u64 kMinBlockSize = 32;  // header, two links, footer
  static constexpr u64 kMinPoolBlockSize = 4096;

  // KSQ_ST_INVALID: too small. KSQ_ST_EXISTS: overlaps a pool. KSQ_ST_NO_MEMORY: too many separate pools.
  KSQ_status addToPool(u64 base, u64 size);

  void* allocateBlock(u64 size);  // null when nothing fits; aligned to 8
  void releaseBlock(void* block);
  void* allocateAlignedBlock(u64 alignment, u64 size);
  void* resizeBlock(void* address, u64 size);  // null and nothing done when nothing fits

  // An aligned address lies within a block, and only the block can be released. For all other addresses the same.
  static void* originalBlock(void* address);

  u64 freePoolBytes() const;
  u64 totalBytes() const { return total_; }

 private:
  class Block;
  struct Pool {
    u64 base, size;
    u64 end() const { return base + size; }
  };

  void insert(Block* block);
  void remove(Block* block);
  void resizeFree(Block* block, u64 size);
  void release(Block* header);
  bool absorbNext(Block* header, u64 needed);
  void* moveBlock(Block* header, const void* data, u64 size);
  void recordPool(Pool pool, Pool* before, Pool* behind);
  static Block* allocatedBlock(void* address);
  static Block* poolStart(u64 base);
  static Block* poolEnd(u64 end);

  Pool pools_[8]{};  // adjacent ones are merged
  u64 pool_count_ = 0;
  u64 total_ = 0;
  Block* smallest_ = nullptr;  // of the free blocks
};
