#include "display/colour/curve_lut.h"

#include <gtest/gtest.h>

#include "kernel/native/registers.h"
#include "soc/storage.h"

namespace {
constexpr LutKnot kEven[] = {{0, 0}, {4, 0x10'0000}};
constexpr LutKnot kMoreInTheDark[] = {{0, 0},          {256, 0x1'0000}, {384, 0x2'0000},
                                      {512, 0x4'0000}, {640, 0x8'0000}, {768, 0x10'0000}};

TEST(CurveLut, DistributesSamplesEvenlyBetweenGivenPoints) {
  const TransferCurve line = [](double x) { return x; };
  const CurveLut lut = sample_curve_to_lut(
      line, {.samples = 769, .knots = kMoreInTheDark, .full_scale = 0x10'0000, .output_bits = 22});
  for (const auto& [position, value] : kMoreInTheDark) EXPECT_EQ(lut[position], value);
  EXPECT_EQ(lut[128], 0x8000u);
  EXPECT_EQ(lut[704], 0xC'0000u);

  constexpr LutKnot kFarBeyondWhite[] = {{0, 64 << 20}, {128, 128 << 20}};
  const CurveLut bright = sample_curve_to_lut(
      line, {.samples = 129, .knots = kFarBeyondWhite, .full_scale = 1, .output_bits = 8});
  EXPECT_EQ(bright[64], 96u);
  EXPECT_EQ(bright[128], 128u);
}

TEST(CurveLut, PacksAndLimitsSamples) {
  const LutLayout packed{
      .samples = 4, .is_packed = true, .knots = kEven, .full_scale = 0x100, .output_bits = 10};
  EXPECT_EQ(sample_curve_to_lut([](double x) { return x; }, packed),
            (CurveLut{0x40 << 16, 0x80 | 0xC0 << 16}));
  const LutLayout wide{.samples = 2, .knots = kEven, .full_scale = 1 << 21, .output_bits = 22};
  EXPECT_EQ(sample_curve_to_lut([](double x) { return x ? 2.0 : -0.3; }, wide), (CurveLut{0, (1 << 22) - 1}));
}

TEST(CurveLut, WritesATableForEachChannel) {
  soc::RegisterStorage registers;
  const NativeRegisterWindow window{0x1000'0000, 0x40'0000, registers};
  VelkoRegisterStream stream;
  stream.init({window.base, window.size, 1});
  const LutLayout layout{.samples = 5,
                         .knots = kEven,
                         .full_scale = 100,
                         .output_bits = 8,
                         .table_register = 0x1000,
                         .last_entry_register = 0x2000};
  EXPECT_FALSE(program_lut(stream, nullptr, layout));
  EXPECT_TRUE(program_lut(
      stream, [](double x) { return x; }, layout));
  for (const u32 channel : {0, 1, 2}) {
    for (u32 i = 0; i < 4; ++i) EXPECT_EQ(registers.get(0x1000 + 16 * channel + 4 * i), 25 * i);
    EXPECT_EQ(registers.get(0x2000 + 4 * channel), 100u);
  }
}
}  // namespace
