#include "neural/framework/reports/check_value.h"

#include <gtest/gtest.h>

namespace {
TEST(CheckValue, IgnoresWordsBeyondTheGivenLength) {
  const u32 words[] = {0x1234'5678, 0xFFFF'FFFF, 0x0000'5678, 0xFFFF'FFFF};
  const struct {
    u64 length, count;
    u32 step;
    u64 counted;
    u32 value;
  } cases[] = {
      {4, 1, 1, 1, 0x444C}, {16, 3, 2, 2, 0x1234}, {16, 1, 0, 1, 0x444C}, {3, 1, 1, 0, 0}, {0, 5, 0, 0, 0}};
  for (const auto& each : cases) {
    u64 count = each.count;
    EXPECT_EQ(CRC16Light(words, each.length, count, each.step), each.value) << each.length;
    EXPECT_EQ(count, each.counted) << each.length;
  }
}
}  // namespace
