// A ring of the latest values, starting with the oldest, without heap memory.
//
//   ValueRing<float, 16> speeds;
//   speeds.push(speed);                                      replaces the oldest value when the ring is full
//   if (!requests.add(request)) return IoStatus::no_space;   refuses new values instead, so that none is lost
#pragma once
#include <algorithm>
#include <span>

#include "common/types.h"

template <typename T, u32 kCapacity>
class ValueRing {
  static_assert(kCapacity <= 0xFFFF);

 public:
  constexpr void push(const T& value) {
    values_[slot_index(count_)] = value;
    if (is_full())
      first_ = static_cast<u16>(slot_index(1));
    else
      ++count_;
  }
  constexpr bool add(const T& value) {
    if (is_full()) return false;
    push(value);
    return true;
  }
  constexpr void clear() { first_ = count_ = 0; }
  constexpr void drop_oldest() {
    first_ = static_cast<u16>(slot_index(1));
    --count_;
  }
  constexpr T pop_oldest() {
    const T oldest = values_[first_];
    drop_oldest();
    return oldest;
  }
  // Removes all values except the oldest `count`. There must be at least `count` values.
  constexpr void keep_oldest(u32 count) { count_ = static_cast<u16>(count); }

  constexpr const T& operator[](u32 i) const { return values_[slot_index(i)]; }
  constexpr T& operator[](u32 i) { return values_[slot_index(i)]; }
  constexpr const T& newest() const { return (*this)[count_ - 1u]; }
  constexpr T& newest() { return (*this)[count_ - 1u]; }
  constexpr u32 count() const { return count_; }
  constexpr bool is_empty() const { return !count_; }
  constexpr bool is_full() const { return count_ == kCapacity; }
  static constexpr u32 capacity() { return kCapacity; }

  // The values in the order of their storage, not of their age.
  constexpr std::span<const T, kCapacity> storage() const { return values_; }
  constexpr void copy_to(T* out) const {  // only for a full ring; the oldest value first
    std::copy(values_, values_ + first_, std::copy(values_ + first_, values_ + kCapacity, out));
  }

 private:
  constexpr u32 slot_index(u32 i) const {  // `i` must be less than twice the capacity
    const u32 at = first_ + i;
    return at < kCapacity ? at : at - kCapacity;
  }

  u16 first_ = 0, count_ = 0;
  T values_[kCapacity]{};
};
