// The free blocks of a heap in order of size, the newest first among equal ones. The order is kept in bins,
// four for each power of two: what would be a walk along all smaller blocks begins and ends in one of them.
#pragma once
#include <algorithm>
#include <bit>

#include "kernel/memory/heap_block.h"

class FreeBlocks {
 public:
  // The first block of at least this size, or null.
  HeapBlock* find(u64 size) const {
    const u64 bin = binOf(size);
    for (HeapBlock* block = first_[bin]; block; block = block->larger)
      if (block->size() >= size) return block;
    const u64 larger_bins = occupied_ >> bin >> 1;
    return larger_bins ? first_[bin + 1 + std::countr_zero(larger_bins)] : nullptr;
  }

  void insert(HeapBlock* block, u64 size) {
    const u64 bin = binOf(size);
    HeapBlock* smaller = nullptr;
    HeapBlock* larger = first_[bin];
    for (; larger && larger->size() < size; larger = larger->larger) smaller = larger;
    block->setFree(size);
    block->smaller = smaller;
    block->larger = larger;
    if (larger) {
      if (!larger->isSound()) [[unlikely]]
        larger->stop();
      larger->smaller = block;
    }
    if (smaller) {
      smaller->larger = block;
    } else {
      first_[bin] = block;
      occupied_ |= u64{1} << bin;
    }
  }

  void remove(HeapBlock* block) {
    HeapBlock* const smaller = block->smaller;
    HeapBlock* const larger = block->larger;
    if (!isLinkedSoundly(block)) [[unlikely]]
      stopAtFault(block);
    if (larger) larger->smaller = smaller;
    if (smaller) {
      smaller->larger = larger;
    } else {
      const u64 bin = binOf(block->size());
      first_[bin] = larger;
      if (!larger) occupied_ &= ~(u64{1} << bin);
    }
  }

  void move(HeapBlock* block, u64 size);  // to where this size belongs

  // Mostly a block keeps its place when its size changes a little. False: nothing is done, it has to move.
  static bool shrink(HeapBlock* block, u64 old_size, u64 size) {
    const bool in_order = !block->smaller || block->smaller->size() < size;
    return in_order && resize(block, old_size, size);
  }
  static bool grow(HeapBlock* block, u64 old_size, u64 size) {
    const bool in_order = !block->larger || block->larger->size() >= size;
    return in_order && resize(block, old_size, size);
  }

  u64 bytes() const;

 private:
  static u64 binOf(u64 size) {
    const u64 shift = 61 - std::countl_zero(size);
    return std::min<u64>(4 * shift + (size >> shift) - 16, 63);
  }
  static bool resize(HeapBlock* block, u64 old_size, u64 size) {
    const bool same_bin = (old_size ^ size) < old_size / 8;  // or perhaps the same
    if (same_bin) block->setFree(size);
    return same_bin;
  }
  static bool isLinkedSoundly(const HeapBlock* block) {
    const HeapBlock* const smaller = block->smaller;
    const HeapBlock* const larger = block->larger;
    return block->isSound() && (!larger || (larger->isSound() && larger->smaller == block)) &&
           (!smaller || (smaller->isSound() && smaller->larger == block));
  }
  [[noreturn, gnu::cold, gnu::noinline]] static void stopAtFault(const HeapBlock* block);

  u64 occupied_ = 0;  // one bit for each bin
  HeapBlock* first_[64]{};
};
