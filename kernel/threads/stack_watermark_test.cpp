#include "kernel/threads/stack_watermark.h"

#include <gtest/gtest.h>

namespace {
TEST(StackWatermark, ShowsTheDeepestUse) {
  u64 stack[64];
  const u64 base = reinterpret_cast<u64>(stack);
  _ksq_stack_fill(base, sizeof stack);
  EXPECT_EQ(_ksq_stack_unused_bytes(base, sizeof stack), 0u);
  for (const u32 word : {60, 20, 40}) stack[word] = 0;
  EXPECT_EQ(_ksq_stack_unused_bytes(base, sizeof stack), sizeof stack - 20 * sizeof(u64));
}
}  // namespace
