#include "display/service/boot_loader/preset.h"

#include <gtest/gtest.h>

#include "host/display/display_preset.h"

namespace {
TEST(DisplayPreset, RejectsIncompleteAndDamagedData) {
  constexpr u32 kMode = 1 << 0, kFirst = 1 << 2, kValue = 1 << 4;
  const auto stored = [](u32 version, u32 flags) {
    return host::encode_display_preset({.width = 396}, 1.5f, flags, version);
  };
  const auto good = stored(1, kMode | kValue);
  const auto preset = DisplayPreset::read(good);
  ASSERT_TRUE(preset && preset->mode);
  EXPECT_EQ(preset->mode->width, 396u);
  EXPECT_EQ(preset->value, 1.5f);
  EXPECT_FALSE(DisplayPreset::read(stored(1, kFirst))->mode);

  EXPECT_FALSE(DisplayPreset::read(std::span(good).first(1527)));
  EXPECT_FALSE(DisplayPreset::read(stored(2, kMode)));
  EXPECT_FALSE(DisplayPreset::read(stored(1, 0)));
  auto damaged = good;
  damaged[700] ^= 1;
  EXPECT_FALSE(DisplayPreset::read(damaged));
}
}  // namespace
