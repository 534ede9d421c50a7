// Commands to a front-end chip that the host has written itself. They go out in front of our next changes.
#pragma once
#include "kernel/threads/lock.h"

template <u32 most>
struct CommandBatch {
  static constexpr u32 kMost = most;

  u16 words[kMost];
  u32 count;
  bool is_pending;
  _ksq_lock lock;  // for whoever adds words or sends them

  u32 room() const { return kMost - count; }
  void add(u16 word) { words[count++] = word; }
  void clear() {
    count = 0;
    is_pending = false;
  }
};
