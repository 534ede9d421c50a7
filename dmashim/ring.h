// A lock-free ring for one writer and one reader, for example an interrupt handler and a thread. One of its slots
// always stays empty.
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
  T* operator[](u32 index) const { return entries_[(read_ + index) % slots]; }  // index 0: the oldest entry

  void push(T* entry) {
    const u32 at = write_, after = next(at);
    if (after == read_) return;
    entries_[at] = entry;
    write_ = after;
  }
  T* pop() {  // returns null if the ring is empty
    const u32 at = read_;
    if (at == write_) return nullptr;
    T* const entry = entries_[at];
    read_ = next(at);
    return entry;
  }

 private:
  static constexpr u32 next(u32 index) { return index + 1 == slots ? 0 : index + 1; }

  std::atomic<u32> write_ = 0, read_ = 0;
  T* entries_[slots]{};
};

// Keeps the last `length` entries.
template <typename T, u32 length>
class RecentRecords {
 public:
  T& add() {
    T& entry = entries_[next_];
    next_ = next_ + 1 == length ? 0 : next_ + 1;
    return entry;
  }
  // Index 0: the oldest entry.
  const T& operator[](u32 index) const { return entries_[(next_ + index) % length]; }

 private:
  T entries_[length]{};
  u32 next_ = 0;
};
