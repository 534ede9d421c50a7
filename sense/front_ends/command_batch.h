// Commands to a front-end chip that the host has written itself. They go out in front of our next changes.
#pragma once
#include "kernel/scheduler/lock.h"
#include "sense/front_ends/chip_registers.h"

template <u32 most>
struct CommandBatch {
  static constexpr u32 kMost = most;

  u16 words[kMost];
  u32 count;
  _ksq_lock lock;  // for whoever adds words or sends them

  u32 room() const { return kMost - count; }
  std::span<const u16> list() const { return {words, count}; }
  void add(u16 word) { words[count++] = word; }
  // False: they have no room here, and wait for the next time.
  bool add_changes(ChipRegisters& registers) {
    if (!registers.has_changes()) return true;
    const auto changes = registers.write_changes(std::span(words).subspan(count));
    count += static_cast<u32>(changes.size());
    return !changes.empty();
  }
  void clear() { count = 0; }
};
