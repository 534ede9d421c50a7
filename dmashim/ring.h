// A ring with one writer and one reader, who may be an interrupt handler and a thread. It holds one entry less than it
// has slots.
#pragma once
#include <atomic>

#include "common/types.h"

template <typename T, u32 slots>
class Ring {
 public:
  bool is_empty() const { return read_ == write_; }
  bool is_full() const { return next(write_) == read_; }
  u32 count() const { return (write_ + slots - read_) % slots; }
  T* first() const { return is_empty() ? nullptr : entries_[read_]; }
  T* operator[](u32 index) const { return entries_[(read_ + index) % slots]; }  // 0: the first

  void push(T* entry) {
    if (is_full()) return;
    entries_[write_] = entry;
    write_ = next(write_);
  }
  T* pop() {  // null when empty
    T* const entry = first();
    if (entry) read_ = next(read_);
    return entry;
  }

 private:
  static constexpr u32 next(u32 index) { return index + 1 == slots ? 0 : index + 1; }

  std::atomic<u32> write_ = 0, read_ = 0;
  T* entries_[slots]{};
};

// The last few of something.
template <typename T, u32 length>
class History {
 public:
  T& add() {
    T& entry = entries_[next_];
    next_ = next_ + 1 == length ? 0 : next_ + 1;
    return entry;
  }
  const T& operator[](u32 index) const { return entries_[(next_ + index) % length]; }  // 0: the oldest

 private:
  T entries_[length]{};
  u32 next_ = 0;
};
