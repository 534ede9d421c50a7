#include "display/service/boot_loader/preset.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <vector>

namespace {
std::vector<u8> stored(u32 version, u32 flags) {
  std::vector<u8> data(1528);
  const auto put = [&](std::size_t at, auto value) { std::memcpy(&data[at], &value, sizeof value); };
  put(0, version);
  put(516, flags);
  put(552, u32{396});
  put(1512, u8{1});
  put(1516, 1.5f);
  u32 check = 0;
  for (std::size_t at = 516; at < 1524; at += 4) {
    u32 word;
    std::memcpy(&word, &data[at], 4);
    check = word ^ (check >> 15 | check << 17);
  }
  put(1524, check);
  return data;
}

TEST(DisplayPreset, IsReadIfItIsWhole) {
  const auto good = stored(1, 1 << 0 | 1 << 4);
  const auto preset = DisplayPreset::read(good);
  ASSERT_TRUE(preset && preset->mode);
  EXPECT_EQ(preset->mode->width, 396u);
  EXPECT_EQ(preset->value, 1.5f);
  EXPECT_FALSE(DisplayPreset::read(stored(1, 1 << 1))->mode);

  EXPECT_FALSE(DisplayPreset::read(std::span(good).first(1527)));
  EXPECT_FALSE(DisplayPreset::read(stored(2, 1)));
  EXPECT_FALSE(DisplayPreset::read(stored(1, 0)));
  auto damaged = good;
  damaged[700] ^= 1;
  EXPECT_FALSE(DisplayPreset::read(damaged));
}
}  // namespace
