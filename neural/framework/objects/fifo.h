// Small containers of a fixed size. They have no lock; the caller serialises access.
#pragma once
#include <memory>

#include "neural/framework/objects/object.h"

constexpr int MGB2(int n) {  // returns the next power of two, or 2 if `n` is not positive
  int power = n <= 0 ? 2 : 1;
  while (power < n) power *= 2;
  return power;
}

// A queue of pointers.
class CFifo : public CDebugBase {
 public:
  explicit CFifo(u64 size) : items_(new const void*[size]), size_(size) {}

  int Put(const void* item);  // -1: the FIFO is full
  void* Get();                // null: the FIFO is empty
  void* PeekByIndex(u64 index) const;
  void Flush() { count_ = 0; }
  u64 count() const { return count_; }

 private:
  const void*& at(u64 index) const { return items_[index < size_ ? index : index - size_]; }

  const std::unique_ptr<const void*[]> items_;
  const u64 size_;
  u64 first_ = 0, count_ = 0;
};

// A pool of equal pieces of one memory block.
class CPool : public CFifo {
 public:
  CPool(int count, u64 size, u64 alignment);
  int Return(const void* item) { return Put(item); }

 private:
  const std::unique_ptr<u8[]> memory_;
};

// A pool of the numbers from 0 to `size` - 1. Get() takes the number that has been free for the longest time.
class CIndexPool : public CFifo {
 public:
  static constexpr u64 invalidIndex = ~u64{0};

  explicit CIndexPool(u64 size);
  u64 Get();  // invalidIndex: all numbers are taken
  int Return(u64 index);
  u64 used_count() const { return taken_; }

 private:
  const u64 size_;
  u64 taken_ = 0;
};
