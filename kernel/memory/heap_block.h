// The blocks that a pool of a heap consists of. They lie one behind the other, and no two neighbours are
// free.
#pragma once
#include "common/types.h"

class HeapBlock {
 public:
  static constexpr u64 kHeaderSize = 8;
  static constexpr u64 kFree = 1, kPreviousFree = 2;
  static constexpr u64 kUnlikelySizes = -(u64{1} << 31);

  static HeapBlock* at(u64 address) { return reinterpret_cast<HeapBlock*>(address); }
  static HeapBlock* of(void* data) { return at(reinterpret_cast<u64>(data) - kHeaderSize); }
  u64 address() const { return reinterpret_cast<u64>(this); }
  HeapBlock* behind(u64 bytes) const { return at(address() + bytes); }
  void* data() { return &smaller; }

  u64 size() const { return word_ & ~u64{7}; }
  bool isFree() const { return word_ & kFree; }
  bool isPreviousFree() const { return word_ & kPreviousFree; }
  HeapBlock* getNext() const { return behind(size()); }
  // It has none of the flags, and is no aligned address's prefix.
  bool is_usual(u64 without) const { return !(word_ & (kUnlikelySizes | without)); }
  // It also lies where a block can. One test for both: what is odd about the address goes where no size has bits.
  static bool is_usual_and_aligned(void* data, u64 without) {
    return !((of(data)->word_ | reinterpret_cast<u64>(data) << 61) & (kUnlikelySizes | without));
  }
  bool is_free_with(u64 size) const { return word_ == (size | kFree); }

  void set(u64 size, u64 flags) { word_ = size | flags; }
  void set_previous_free(bool free) { word_ = free ? word_ | kPreviousFree : word_ & ~kPreviousFree; }

  // A free block also ends with its size.
  void set_free(u64 size) {
    word_ = size | kFree;
    behind(size - 8)->word_ = size;
  }
  u64 previous_size() const { return at(address() - 8)->word_; }  // of a free one
  bool is_sound() const { return behind(size() - 8)->word_ == size(); }

  // For what is found corrupt.
  [[noreturn, gnu::cold, gnu::noinline]] void stop() const;

 private:
  u64 word_;  // size and flags

 public:
  // A free block's neighbours in order of size. In an allocated one the user's data begins here.
  HeapBlock* smaller;
  HeapBlock* larger;
};
