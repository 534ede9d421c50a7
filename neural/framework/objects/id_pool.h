// Numbers from 0 on. One that comes back is given out again after all others that are free.
#pragma once
#include <optional>

#include "common/types.h"

template <u32 size>
class IdPool {
 public:
  constexpr IdPool() {
    for (u32 i = 0; i < size; ++i) free_[i] = static_cast<u8>(i);
  }

  std::optional<u32> take() {
    if (taken_ == returned_ + size) return {};
    return free_[taken_++ % size];
  }
  void give_back(u32 id) { free_[returned_++ % size] = static_cast<u8>(id); }

 private:
  static_assert(size <= 256 && (size & (size - 1)) == 0);
  u8 free_[size];
  u32 taken_ = 0, returned_ = 0;  // in all
};
