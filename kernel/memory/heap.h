// A boundary-tag allocator over up to eight memory pools, which hands out the smallest block that fits. Not
// locked: the kernel's own instance (malloc.h) and the applications' have their locks around it.
#pragma once
#include "kernel/assert.h"
#include "kernel/memory/free_blocks.h"
#include "kernel/status.h"

class KSQHeap {
 public:
  static constexpr u64 kMinBlockSize = 32;  // header, two links, footer
  static constexpr u64 kMinPoolBlockSize = 4096;

  // KSQ_ST_INVALID: too small. KSQ_ST_EXISTS: overlaps a pool. KSQ_ST_NO_MEMORY: too many separate pools.
  KSQ_status addToPool(u64 base, u64 size);

  void* allocateBlock(u64 size);  // null when nothing fits; aligned to 8
  void releaseBlock(void* block);
  bool release_at_once(void* block);  // if that takes a few steps only; otherwise nothing is done
  void* allocate_aligned_block(u64 alignment, u64 size);
  void* allocate_pages(u64 size);               // a block of its own whose data begins with a page
  void* resize_block(void* address, u64 size);  // null and nothing done when nothing fits

  // Only blocks can be released, and an aligned address lies within one. Other addresses are their own.
  static void* original_block(void* address) {
    const AlignedPrefix& prefix = AlignedPrefix::of(address);
    return prefix.mark == AlignedPrefix::kMark ? prefix.block : address;
  }

  u64 freePoolBytes() const { return free_.bytes(); }
  u64 total_bytes() const { return total_; }

 private:
  struct Pool {
    u64 base, size;
    u64 end() const { return base + size; }
  };
  // In front of an aligned address within a block. The mark lies where a block's header would.
  struct AlignedPrefix {
    static constexpr u64 kMark = 0xAB5C155A;
    static AlignedPrefix& of(void* address) { return static_cast<AlignedPrefix*>(address)[-1]; }
    void* block;
    u64 mark;
  };

  static HeapBlock* allocated_block(void* address);
  void* take_out(HeapBlock* header, u64 needed);
  bool absorb_next(HeapBlock* header, u64 needed);
  void* move_block(HeapBlock* header, const void* data, u64 size);
  void record_pool(Pool pool, Pool* before, Pool* behind);

  Pool pools_[8]{};  // adjacent ones are merged
  u64 pool_count_ = 0;
  u64 total_ = 0;
  FreeBlocks free_;
};

// Most blocks go back to the end of the large one that they were cut from, or lie alone and are small. Whatever else
// there is, also what is wrong, is left to releaseBlock.
inline bool KSQHeap::release_at_once(void* block) {
  HeapBlock* const header = HeapBlock::of(block);
  if (!HeapBlock::is_usual_and_aligned(block, HeapBlock::kFree)) return false;
  const u64 size = header->size();
  HeapBlock* const next = header->behind(size);
  if (!next->is_usual(HeapBlock::kFree | HeapBlock::kPreviousFree)) return false;
  if (header->isPreviousFree()) {
    const u64 previous_size = header->previous_size();
    HeapBlock* const previous = header->behind(-previous_size);
    if (!previous->is_free_with(previous_size) ||
        !FreeBlocks::is_last_with(previous, previous_size, previous_size + size))
      return false;
    next->set_previous_free(true);
    previous->set_free(previous_size + size);
    return true;
  }
  if (!FreeBlocks::is_small(size) || !free_.insert_small(header, size)) return false;
  next->set_previous_free(true);
  return true;
}
