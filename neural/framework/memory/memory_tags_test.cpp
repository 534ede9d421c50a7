#include <gtest/gtest.h>

#include "neural/framework/memory/host_allocations.h"

namespace {
TEST(MemoryTags, EncodeThePurposeOfTheMemory) {
  constexpr u32 kLog = 'L' << 16 | 'O' << 8 | 'G';
  const struct {
    int (*encode)(u32 tag, u32* word, u32 mode);
    u32 tag, mode;
    int result;
    u32 word;
  } cases[] = {
      {EncodeLegacy, 0xFFFF'FFFF, 0, 0, 0x7FFF'FFFF},
      {EncodeLegacy, 0xFFFF'FFFF, 1, -1, 0xFFFF'FFFF},
      {Encode5bPacking, kLog, 1, 0, 0x8010'0000 | 7 | 15 << 5 | 12 << 10},
      {Encode5bPacking, 'z' << 24 | 'A' << 16 | '0' << 8 | 'a', 14, 0, 0x80E0'0000 | 1 | 1 << 10 | 26 << 15},
      {Encode5bPacking, 0, 2, 0, 0x8020'0000},
      {Encode5bPacking, kLog, 15, -1, kLog},
      {Encode5bPacking, '1', 0, -1, '1'},
      {Encode5bPacking, '@', 0, -1, '@'},
      {Encode5bPacking, '[', 0, -1, '['},
  };
  for (const auto& each : cases) {
    u32 word = 0;
    EXPECT_EQ(each.encode(each.tag, &word, each.mode), each.result) << each.tag;
    EXPECT_EQ(word, each.word) << each.tag;
  }
}
}  // namespace
