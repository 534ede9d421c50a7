#include "kernel/threads/stack_watermark.h"

#include <span>

#include "kernel/assert.h"

namespace {
constexpr u64 kUntouchedPattern = 0x4B4341545351534B;  // "KSQSTACK"

std::span<u64> words(u64 base, u64 size) { return {reinterpret_cast<u64*>(base), size / sizeof(u64)}; }

// Stacks are large and mostly untouched, so eight words are checked at a time.
constexpr u64 kWordsPerCheck = 8;
bool is_untouched(const u64* words) {
  u64 difference = 0;
#pragma GCC unroll 8
  for (u64 i = 0; i < kWordsPerCheck; ++i) difference |= words[i] ^ kUntouchedPattern;
  return difference == 0;
}
}  // namespace

void _ksq_stack_fill(u64 base, u64 size) {
  KSQ_ASSERT(size % sizeof(u64) == 0, "stack_size == 0");
#pragma GCC unroll 8
  for (u64& word : words(base, size)) word = kUntouchedPattern;
}

u64 _ksq_stack_unused_bytes(u64 base, u64 size) {
  const std::span<u64> stack = words(base, size);
  u64 untouched = 0;
  while (untouched + kWordsPerCheck <= stack.size() && is_untouched(&stack[untouched]))
    untouched += kWordsPerCheck;
  while (untouched < stack.size() && stack[untouched] == kUntouchedPattern) ++untouched;
  return (stack.size() - untouched) * sizeof(u64);
}
