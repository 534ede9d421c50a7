#include "kernel/threads/stack_watermark.h"

#include <algorithm>
#include <span>

#include "kernel/assert.h"

namespace {
constexpr u64 kPattern = 0x4B4341545351534B;  // "KSQSTACK"

std::span<u64> words(u64 base, u64 size) { return {reinterpret_cast<u64*>(base), size / sizeof(u64)}; }
}  // namespace

void _ksq_stack_fill(u64 base, u64 size) {
  KSQ_ASSERT(size % sizeof(u64) == 0, "stack_size == 0");
  std::ranges::fill(words(base, size), kPattern);
}

u64 _ksq_stack_unused_bytes(u64 base, u64 size) {
  const std::span<u64> stack = words(base, size);
  const auto touched = std::ranges::find_if(stack, [](u64 word) { return word != kPattern; });
  return (stack.end() - touched) * sizeof(u64);
}
