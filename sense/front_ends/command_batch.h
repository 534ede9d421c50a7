// Register commands from the host for a front-end chip. They are collected, and sent to the chip directly before the
// next registers that the firmware changes.
#pragma once
#include "kernel/scheduler/lock.h"
#include "sense/front_ends/front_end_registers.h"

template <u32 max_words>
struct CommandBatch {
  static constexpr u32 kMaxWords = max_words;

  u16 words[kMaxWords];
  u32 count;
  _ksq_lock lock;  // protects the words

  u32 free_word_count() const { return kMaxWords - count; }
  std::span<const u16> list() const { return {words, count}; }
  void add(u16 word) { words[count++] = word; }
  // Returns false if the changes do not fit. They are then sent later.
  bool add_changes(FrontEndRegisters& registers) {
    if (!registers.has_changes()) return true;
    const auto changes = registers.write_update_commands(std::span(words).subspan(count));
    count += static_cast<u32>(changes.size());
    return !changes.empty();
  }
  void clear() { count = 0; }
};
