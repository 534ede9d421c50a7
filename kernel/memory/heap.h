// A boundary-tag allocator for up to eight memory pools. It returns the smallest block that fits. It has no lock; the
// kernel's instance (malloc.h) and those of applications are protected by their owners.
#pragma once
#include "kernel/assert.h"
#include "kernel/memory/free_blocks.h"
#include "kernel/status.h"

class KSQHeap {
 public:
  static constexpr u64 kMinBlockSize = 32;  // header, two links, footer
  static constexpr u64 kMinPoolBlockSize = 4096;

  // Adds a memory range. Returns KSQ_ST_INVALID if it is too small, KSQ_ST_EXISTS if it overlaps another pool, and
  // KSQ_ST_NO_MEMORY if there are too many separate pools.
  KSQ_status addToPool(u64 base, u64 size);

  void* allocateBlock(u64 size);  // returns null if no block fits; aligned to 8 bytes
  void releaseBlock(void* block);
  // Releases the block if this takes few steps; otherwise does nothing and returns false.
  bool try_fast_release(void* block);
  void* allocate_aligned_block(u64 alignment, u64 size);
  void* allocate_pages(u64 size);               // returns a page-aligned block
  void* resize_block(void* address, u64 size);  // returns null and changes nothing if no block fits

  // Returns the block that contains an address from allocate_aligned_block, since only whole blocks can be released.
  // Returns all other addresses unchanged.
  static void* enclosing_block(void* address) {
    const AlignedPrefix& prefix = AlignedPrefix::of(address);
    return prefix.mark == AlignedPrefix::kMagic ? prefix.block : address;
  }

  u64 freePoolBytes() const { return free_.total_bytes(); }
  u64 total_bytes() const { return total_; }

 private:
  struct Pool {
    u64 base, size;
    u64 end() const { return base + size; }
  };
  // Stored in front of an address that an aligned allocation returns from the middle of a block. `mark` contains
  // kMagic, which identifies such an address: all others have their block's header in this place.
  struct AlignedPrefix {
    static constexpr u64 kMagic = 0xAB5C155A;
    static AlignedPrefix& of(void* address) { return static_cast<AlignedPrefix*>(address)[-1]; }
    void* block;
    u64 mark;
  };

  static HeapBlock* allocated_block(void* address);
  void* allocate_from(HeapBlock* header, u64 needed);
  bool extend_into_next_block(HeapBlock* header, u64 needed);
  void* move_block(HeapBlock* header, const void* data, u64 size);
  void log_pool_change(Pool pool, Pool* before, Pool* after);

  Pool pools_[8]{};  // adjacent pools are merged
  u64 pool_count_ = 0;
  u64 total_ = 0;
  FreeBlocks free_;
};

// Releases a block in the two most frequent cases: if it lies behind a large free block, from which it was probably
// cut, it becomes a part of that block again; if it is small and has no free neighbours, it is added to the free
// blocks. Returns false in all other cases, including errors, which are left to releaseBlock.
inline bool KSQHeap::try_fast_release(void* block) {
  HeapBlock* const header = HeapBlock::of(block);
  if (!HeapBlock::is_aligned_header_without_flags(block, HeapBlock::kFreeFlag)) return false;
  const u64 size = header->size();
  HeapBlock* const next = header->block_at_offset(size);
  if (!next->is_header_without_flags(HeapBlock::kFreeFlag | HeapBlock::kPreviousBlockFreeFlag)) return false;
  if (header->isPreviousFree()) {
    const u64 previous_block_size = header->previous_block_size();
    HeapBlock* const previous = header->block_at_offset(-previous_block_size);
    if (!previous->is_free_block_of_size(previous_block_size) ||
        !FreeBlocks::stays_last_in_bin(previous, previous_block_size, previous_block_size + size))
      return false;
    next->set_previous_block_free(true);
    previous->mark_free(previous_block_size + size);
    return true;
  }
  if (!FreeBlocks::is_small(size) || !free_.insert_small(header, size)) return false;
  next->set_previous_block_free(true);
  return true;
}
