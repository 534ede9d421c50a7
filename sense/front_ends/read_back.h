// Collects register values that the host has requested, until it fetches them.
#pragma once
#include <algorithm>
#include <span>
#include <utility>

#include "sense/platform/comm_status.h"

class ReadBackBuffer {
 public:
  static constexpr u32 kMaxWords = 256;

  // Calls `read`, which stores `count` values in the given space, and returns its status. Fails at once if there is
  // not enough room.
  template <typename Read>
  CommStatus append(u32 count, Read read) {
    if (count > kMaxWords - count_) return CommStatus::failed;
    const CommStatus status = read(std::span(words_ + count_, count));
    if (status == CommStatus::ok) count_ += count;
    return status;
  }
  // Called when the chip has lost its settings: the host then receives zeros instead of the outdated values.
  void clear_values() { std::ranges::fill(words_, u16{0}); }
  std::span<const u16> pop_values() { return std::span(words_).first(std::exchange(count_, 0)); }

 private:
  u16 words_[kMaxWords] = {};
  u32 count_ = 0;
};
