#include "kernel/protocol/buffer_word.h"

#include <gtest/gtest.h>

namespace {
TEST(BufferDescriptorWord, RoundsSizesUp) {
  const struct {
    u64 size, word, decoded;
  } cases[] = {
      {1, 0x0010'1000'0000'0000, 4 << 10},
      {64 << 10, 0x0011'0000'0000'0000, 64 << 10},
      {255 << 12, 0x001F'F000'0000'0000, 255 << 12},
      {(255 << 12) + 1, 0x0020'1000'0000'0000, 1 << 20},  // 256 pages do not fit into the field
      {1 << 20, 0x0020'1000'0000'0000, 1 << 20},
      {(3 << 20) + 1, 0x0020'4000'0000'0000, 4 << 20},
  };
  for (const auto& [size, word, decoded] : cases) {
    EXPECT_EQ(encode_buffer({0, size}), word) << size;
    EXPECT_EQ(decode_buffer(word).size, decoded) << size;
  }
}

TEST(BufferDescriptorWord, SignExtendsAddresses) {
  EXPECT_EQ(decode_buffer(0x0010'17FF'FFFF'F000).address, 0x07FF'FFFF'F000u);
  EXPECT_EQ(decode_buffer(0x0010'1800'0000'0000).address, 0xFFFF'F800'0000'0000u);
  EXPECT_EQ(encode_buffer({0xFFFF'F800'0000'0000, 4096}), 0x0010'1800'0000'0000u);
  EXPECT_EQ(decode_buffer(0x0000'1000'0000'0000).size, 0u);
}
}  // namespace
