#include "display/blocks/colour/calibration_stream.h"

#include <gtest/gtest.h>

#include <string_view>
#include <vector>

namespace {
using GXV::HuffmanDecoder;

// The first bit of a code is the first one in the stream.
struct Code {
  u32 length;
  std::string_view bits;
};
constexpr Code kSkewed[] = {{1, "0"},     {2, "10"},     {3, "110"},     {4, "1110"},
                            {5, "11110"}, {6, "111110"}, {7, "1111110"}, {7, "1111111"}};
constexpr Code kEven[] = {{3, "011"}, {3, "010"}, {3, "000"}, {3, "001"},
                          {3, "101"}, {3, "100"}, {3, "110"}, {3, "111"}};

class Stream {
 public:
  explicit Stream(std::span<const Code, 8> codes) : codes_(codes) {}

  std::vector<u8> pack(const PanelCurves& curves) {
    add(0x4D47, 32);
    for (u32 row = 0; row < 3; ++row) {
      add(15, 4);
      for (const auto& curve : curves) add(curve[row], 15);
    }
    for (const Code& code : codes_) add(code.length - 1, 3);
    for (u32 row = 3; row < kPanelCurveEntries; ++row)
      for (const auto& curve : curves) {
        const int step = curve[row] - (2 * curve[row - 1] - curve[row - 2]);
        const bool is_near = step >= -3 && step <= 3;
        for (const char bit : codes_[static_cast<u32>(is_near ? step + 3 : 7)].bits) add(bit == '1', 1);
        if (!is_near) add(curve[row], 15);
      }
    add(0, 64);
    return bytes_;
  }

 private:
  void add(u32 value, u32 count) {
    for (u32 i = 0; i < count; ++i, ++bits_) {
      if (bits_ % 8 == 0) bytes_.push_back(0);
      if (i < 32) bytes_.back() |= static_cast<u8>((value >> i & 1) << bits_ % 8);
    }
  }

  std::span<const Code, 8> codes_;
  std::vector<u8> bytes_;
  u32 bits_ = 0;
};

PanelCurves measured() {
  PanelCurves curves;
  for (u32 channel = 0; channel < 3; ++channel)
    for (u32 i = 0; i < kPanelCurveEntries; ++i)
      curves[channel][i] = static_cast<u16>(64 * i + (i * (256 - i) >> (6 + channel)) + (i == 100 ? 500 : 0));
  return curves;
}

TEST(PanelCalibration, IsWhatTheFactoryHasPacked) {
  for (const auto& codes : {std::span(kSkewed), std::span(kEven)}) {
    const std::vector<u8> stream = Stream(codes).pack(measured());
    PanelCurves curves{};
    ASSERT_TRUE(HuffmanDecoder::decompress(stream, curves));
    EXPECT_EQ(curves, measured());
    for (const std::size_t length : {std::size_t{0}, std::size_t{11}, stream.size() / 2})
      EXPECT_FALSE(HuffmanDecoder::decompress(std::span(stream).first(length), curves)) << length;
  }
}

TEST(PanelCalibration, CodesThatDontFitTogetherAreRefused) {
  Code too_many[8], too_few[8];
  std::ranges::copy(kEven, too_many);
  std::ranges::copy(kEven, too_few);
  too_many[6].length = too_many[7].length = 2;
  too_few[0].length = 8;
  PanelCurves curves;
  EXPECT_FALSE(HuffmanDecoder::decompress(Stream(too_many).pack(measured()), curves));
  EXPECT_FALSE(HuffmanDecoder::decompress(Stream(too_few).pack(measured()), curves));
}
}  // namespace
