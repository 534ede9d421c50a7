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

  bool push(T* entry) {
    if (is_full()) return false;
    entries_[write_] = entry;
    std::atomic_signal_fence(std::memory_order_release);
    write_ = next(write_);
    return true;
  }
  T* pop() {  // null when empty
    if (is_empty()) return nullptr;
    T* const entry = entries_[read_];
    std::atomic_signal_fence(std::memory_order_release);
    read_ = next(read_);
    return entry;
  }
  T* operator[](u32 index) const { return entries_[(read_ + index) % slots]; }  // 0: the oldest

 private:
  static constexpr u32 next(u32 index) { return index + 1 == slots ? 0 : index + 1; }

  volatile u32 write_ = 0, read_ = 0;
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
