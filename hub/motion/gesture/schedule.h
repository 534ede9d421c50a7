// Gesture states that the host has scheduled for later times. They are reported instead of the wearer's gestures.
#pragma once
#include <array>

#include "common/types.h"

class GestureSchedule {
 public:
  void clear() { read_ = write_; }
  bool add(u8 state, u64 after, u64 now) {  // returns false if the schedule is full
    const u8 next = next_slot(write_);
    if (next == read_) return false;
    const u64 from = read_ == write_ ? now : entries_[previous_slot(write_)].due;
    entries_[write_] = {from + after, state};
    write_ = next;
    return true;
  }
  // Returns the state that is scheduled for this time; 0: none.
  u8 at(u64 now) {
    if (read_ == write_) {
      current_ = 0;
    } else if (now >= entries_[read_].due) {
      current_ = entries_[read_].state;
      read_ = next_slot(read_);
    }
    return current_;
  }

 private:
  struct Entry {
    u64 due;
    u8 state;
  };
  static constexpr u8 kSlotCount = 16;  // one slot always stays free
  static constexpr u8 next_slot(u8 slot) { return (slot + 1) % kSlotCount; }
  static constexpr u8 previous_slot(u8 slot) { return (slot + kSlotCount - 1) % kSlotCount; }

  std::array<Entry, kSlotCount> entries_{};
  u8 read_ = 0, write_ = 0, current_ = 0;
};
