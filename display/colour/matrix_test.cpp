#include "display/colour/matrix.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "display/colour/conversions.h"
#include "display/colour/matrix_handler.h"
#include "display/colour/primaries.h"
#include "kernel/native/syslog.h"

namespace {
constexpr s32 kOne = ColourMatrix::kFixedPointOne;
constexpr FixedPointFormat k16_16{16, 16};

std::array<u64, 9> figures(std::array<double, 9> values) {
  std::array<u64, 9> fixed;
  std::ranges::transform(values, fixed.begin(),
                         [](double value) { return static_cast<u32>(static_cast<s32>(value * 0x1'0000)); });
  return fixed;
}

TEST(ColourMatrix, OffsetsAndMatricesApplyInTheOrderAdded) {
  ColourMatrix matrix;
  const std::array<u64, 3> offsets{0x8000, 0, 0xFFFF'0000};
  matrix.add_offsets(offsets, k16_16);
  EXPECT_EQ(matrix.pre_offset(0), kOne / 2);
  EXPECT_EQ(matrix.pre_offset(2), -kOne);
  matrix.concatenate(figures({2, 0, 0, 0, 1, 0, 0, 0, 0.5}), k16_16);
  matrix.add_offsets(offsets, k16_16);
  EXPECT_EQ(matrix.pre_offset(0), kOne / 2);
  EXPECT_EQ(matrix.post_offset(0), kOne / 2);
  EXPECT_EQ(matrix.coefficient(0, 0), 2 * kOne);

  const ColourMatrix before = matrix;
  ASSERT_TRUE(matrix.invert());
  EXPECT_EQ(matrix.coefficient(2, 2), 2 * kOne);
  EXPECT_EQ(matrix.pre_offset(0), -kOne / 2);
  ASSERT_TRUE(matrix.invert());
  EXPECT_EQ(matrix.record(), before.record());
}

TEST(ColourMatrix, NormalizationScalesAllChannelsByTheSameFactor) {
  ColourMatrix matrix;
  matrix.concatenate(figures({1.5, 0.5, 0, 0, 1, 0, 0, 0.25, 0.25}), k16_16);
  matrix.normalize();
  EXPECT_EQ(matrix.coefficient(0, 0), kOne * 3 / 4);
  EXPECT_EQ(matrix.coefficient(1, 1), kOne / 2);
  EXPECT_EQ(matrix.coefficient(2, 2), kOne / 8);
}

struct Counter : GXV::MatrixHandler::Listener {
  void matrix_changed(u32 index) override { changes += index; }
  u32 changes = 0;
};

TEST(MatrixHandler, IgnoresNewMatricesWhileTheCurrentOneIsHeld) {
  GXV::MatrixHandler handler(1);
  Counter counter;
  handler.add_listener(counter);
  MatrixRecord matrix{};
  matrix[3] = 2 * kOne32;
  matrix[12] = 5;
  handler.set(matrix);
  handler.hold(true);
  handler.hold(true);
  handler.set({});
  handler.hold(false);
  EXPECT_EQ(handler.get(), matrix);
  EXPECT_EQ(counter.changes, 3u);
  handler.set_strength(0x4000);
  matrix[3] = kOne32 / 2;
  EXPECT_EQ(handler.get(), matrix);

  GXV::MatrixHandler without(0);
  EXPECT_EQ(without.get()[3], kOne32);
  without.set_strength(0);
  EXPECT_EQ(without.get(), MatrixRecord{});
}

TEST(MatrixHandler, NotifiesListenersWhenInvalidDataRemoveTheCalibration) {
  GXV::MatrixHandler handler(1);
  Counter counter;
  handler.add_listener(counter);
  const std::array<u8, 40> valid{1}, invalid{2};
  EXPECT_TRUE(handler.load_calibration(valid));
  EXPECT_FALSE(handler.load_calibration(invalid));
  EXPECT_FALSE(handler.is_active());
  EXPECT_EQ(counter.changes, 2u);
}

TEST(MatrixHandler, AcceptsCalibrationsInBothByteOrders) {
  std::array<u32, 10> words{1, 0x1'0000, 0, 0, 0, 0x8000, 0, 0, 0, 0xFFFF'0000};
  const std::span<const u8> bytes(reinterpret_cast<const u8*>(words.data()), sizeof words);
  for (int order = 0; order < 2; ++order) {
    GXV::MatrixHandler handler(0);
    ASSERT_TRUE(handler.load_calibration(bytes));
    EXPECT_EQ(handler.get()[7], kOne32 / 2);
    EXPECT_EQ(handler.get()[11], -kOne32);
    EXPECT_FALSE(handler.load_calibration({}));
    EXPECT_EQ(handler.get()[11], -kOne32);
    EXPECT_FALSE(handler.load_calibration(bytes.first(36)));
    EXPECT_EQ(handler.get()[11], kOne32);
    for (u32& word : words) word = __builtin_bswap32(word);
  }
  words[0] = __builtin_bswap32(2);
  native_syslog.clear();
  EXPECT_FALSE(GXV::MatrixHandler(0).load_calibration(bytes));
  EXPECT_TRUE(native_syslog.at(0).ends_with("version mismatch: 2 != 1\n")) << native_syslog[0];
}

TEST(ColourConversions, AgreeWithTheStandards) {
  constexpr double kFraction = 1 << 28;
  const struct {
    ColourConversion conversion;
    u32 place;
    double expected;
  } cases[] = {
      {kRgbToYcc709, 3, 0.2126 * 219 / 256},
      {kRgbToYcc709, 12, 0.0625},
      {kYcc709FullToRgb, 5, 1.5748},
      {kYcc709FullToRgb, 7, -0.187324},
      {kYcc601ToRgb, 0, -0.0625},
      {kHalfRangeYccToRgb, 5, 3.1496},
      {kHalfRangeYccToRgb, 0, -0.25},
      {kRgbToYcc2020Narrow, 8, 0.4277},
      {k709ToP3, 3, 0.8224620},
      {kP3To709, 3, 1.2249402},
      {kP3To709, 11, 1.0982736},
  };
  for (const auto& [conversion, place, expected] : cases)
    EXPECT_NEAR(get_CSC(conversion)[place] / kFraction, expected, 1e-4) << conversion << " " << place;
  EXPECT_EQ(get_CSC(31), get_CSC(0));
}
}  // namespace
