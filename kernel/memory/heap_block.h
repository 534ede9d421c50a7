// The blocks of a heap's pool. They are contiguous, and two neighbouring blocks are never both free.
#pragma once
#include "common/types.h"

class HeapBlock {
 public:
  static constexpr u64 kHeaderSize = 8;
  static constexpr u64 kFreeFlag = 1, kPreviousBlockFreeFlag = 2;
  static constexpr u64 kImplausibleSizeBits = -(u64{1} << 31);

  static HeapBlock* at(u64 address) { return reinterpret_cast<HeapBlock*>(address); }
  static HeapBlock* of(void* data) { return at(reinterpret_cast<u64>(data) - kHeaderSize); }
  u64 address() const { return reinterpret_cast<u64>(this); }
  HeapBlock* block_at_offset(u64 bytes) const { return at(address() + bytes); }
  void* data() { return &smaller; }

  u64 size() const { return word_ & ~u64{7}; }
  bool isFree() const { return word_ & kFreeFlag; }
  bool isPreviousFree() const { return word_ & kPreviousBlockFreeFlag; }
  HeapBlock* getNext() const { return block_at_offset(size()); }
  // Returns whether this is a block's header with none of these flags. Returns false for the mark of an AlignedPrefix,
  // which would be the header of an unlikely large block.
  bool is_header_without_flags(u64 flags) const { return !(word_ & (kImplausibleSizeBits | flags)); }
  // Like is_header_without_flags, but also checks that the address is aligned. The address's three lowest bits are
  // moved to the highest bits of the word, which no valid size uses, so that a single test covers both.
  static bool is_aligned_header_without_flags(void* data, u64 flags) {
    const u64 header = of(data)->word_;
    const u64 misalignment = reinterpret_cast<u64>(data) << 61;
    const u64 refused_bits = kImplausibleSizeBits | flags;
    return !((header | misalignment) & refused_bits);
  }
  bool is_free_block_of_size(u64 size) const { return word_ == (size | kFreeFlag); }

  void set(u64 size, u64 flags) { word_ = size | flags; }
  void set_previous_block_free(bool free) {
    word_ = free ? word_ | kPreviousBlockFreeFlag : word_ & ~kPreviousBlockFreeFlag;
  }

  // A free block also contains its size at the end.
  void mark_free(u64 size) {
    word_ = size | kFreeFlag;
    block_at_offset(size - 8)->word_ = size;
  }
  u64 previous_block_size() const {
    return at(address() - 8)->word_;
  }  // only valid if the previous block is free
  bool is_valid() const { return block_at_offset(size() - 8)->word_ == size(); }

  // Stops the image because the block is corrupt.
  [[noreturn, gnu::cold, gnu::noinline]] void stop() const;

 private:
  u64 word_;  // size and flags

 public:
  // Neighbours in the list of free blocks, ordered by size. In an allocated block, the user's data starts here.
  HeapBlock* smaller;
  HeapBlock* larger;
};
