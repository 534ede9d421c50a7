// The free blocks of a heap, ordered by size, with the newest block first among equal ones. They are kept in bins: one
// for each small size, so that small blocks need no search, and four for each larger power of two.
#pragma once
#include <algorithm>
#include <bit>

#include "kernel/memory/heap_block.h"

class FreeBlocks {
 public:
  // Returns the first block with at least this size, or null.
  HeapBlock* find(u64 size) const {
    const u64 bin = bin_of(size);
    for (HeapBlock* block = first_[bin]; block; block = block->larger)
      if (block->size() >= size) return block;
    const u64 larger_bins = occupied_ >> bin >> 1;
    return larger_bins ? first_[bin + 1 + std::countr_zero(larger_bins)] : nullptr;
  }

  void insert(HeapBlock* block, u64 size) {
    const u64 bin = bin_of(size);
    HeapBlock* smaller = nullptr;
    HeapBlock* larger = first_[bin];
    for (; larger && larger->size() < size; larger = larger->larger) smaller = larger;
    if (larger) {
      if (!larger->is_valid() || larger->smaller != smaller) [[unlikely]]
        larger->stop();
      larger->smaller = block;
    } else if (!smaller) {
      mark_bin_as_non_empty(bin);
    }
    HeapBlock*& place = smaller ? smaller->larger : first_[bin];
    place = block;
    block->mark_free(size);
    block->smaller = smaller;
    block->larger = larger;
  }

  [[gnu::always_inline]] void remove(HeapBlock* block) {
    HeapBlock* const smaller = block->smaller;
    HeapBlock* const larger = block->larger;
    if (!has_valid_links(block)) [[unlikely]]
      stop_on_corrupt_links(block);
    const u64 bin = bin_of(block->size());
    if (larger)
      larger->smaller = smaller;
    else if (!smaller)
      occupied_ &= ~(u64{1} << bin);
    HeapBlock*& place = smaller ? smaller->larger : first_[bin];
    place = larger;
  }

  // Changes the size of a large free block if the block keeps its place in the list of free blocks, which is ordered by
  // size. This is usually the case. Otherwise, returns false and does nothing.
  static bool resize_in_place(HeapBlock* block, u64 size) {
    const u64 old_size = block->size();
    if (std::min(old_size, size) < kSmallSizeLimit || !have_same_bin(old_size, size)) return false;
    if (block->smaller && block->smaller->size() >= size) return false;
    if (block->larger && block->larger->size() < size) return false;
    if (!block->is_valid()) [[unlikely]]
      block->stop();
    block->mark_free(size);
    return true;
  }

  // Returns whether a large free block can grow from `old_size` to `size` without changing its place in the list. This
  // is possible if the block is the largest one of its bin and stays in this bin.
  static bool stays_last_in_bin(const HeapBlock* block, u64 old_size, u64 size) {
    return have_same_bin(old_size, size) && !block->larger;
  }

  static bool is_small(u64 size) { return size < kSmallSizeLimit; }
  // Inserts a small block at the beginning of its list, whose blocks all have the same size. Returns false and does
  // nothing if the block that was the first one so far is corrupt.
  bool insert_small(HeapBlock* block, u64 size) {
    HeapBlock*& first = first_[size / 8];
    HeapBlock* const larger = first;
    if (!larger) [[unlikely]]
      mark_bin_as_non_empty(size / 8);
    else if (larger->smaller) [[unlikely]]
      return false;
    else
      larger->smaller = block;
    first = block;
    block->mark_free(size);
    block->smaller = nullptr;
    block->larger = larger;
    return true;
  }

  u64 total_bytes() const;

 private:
  void mark_bin_as_non_empty(u64 bin) { occupied_ |= u64{1} << bin; }

  static constexpr u64 kSmallSizeLimit = 256;
  static u64 bin_of(u64 size) {
    if (size < kSmallSizeLimit) return size / 8;
    asm volatile("" : "+r"(size));  // keeps the compiler from calculating the following for small sizes, too
    const u64 shift = 61 - std::countl_zero(size);
    const u64 highest_bits = size >> shift;  // the three highest bits, a number from 4 to 7
    return std::min<u64>(4 * shift + highest_bits + 4, 63);
  }
  // Returns whether two large sizes belong to the same bin, which their three highest bits select. This quick test
  // returns false for some sizes that do belong to the same bin.
  static bool have_same_bin(u64 old_size, u64 size) {
    const u64 difference = old_size ^ size;
    return difference < old_size / 8;
  }
  static bool has_valid_links(const HeapBlock* block) {
    const HeapBlock* const smaller = block->smaller;
    const HeapBlock* const larger = block->larger;
    return block->is_valid() && (!larger || (larger->is_valid() && larger->smaller == block)) &&
           (!smaller || (smaller->is_valid() && smaller->larger == block));
  }
  [[noreturn, gnu::cold, gnu::noinline]] static void stop_on_corrupt_links(const HeapBlock* block);

  u64 occupied_ = 0;  // a bit for each bin
  HeapBlock* first_[64]{};
};
