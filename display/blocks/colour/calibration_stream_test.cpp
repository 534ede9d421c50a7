#include "display/blocks/colour/calibration_stream.h"

#include <gtest/gtest.h>

#include "host/display/panel_calibration.h"
#include "kernel/native/syslog.h"

namespace {
using GXV::HuffmanDecoder;

PanelResponseCurves measured() {
  PanelResponseCurves curves;
  for (u32 channel = 0; channel < 3; ++channel)
    for (u32 i = 0; i < kPanelCurveEntryCount; ++i)
      curves[channel][i] = static_cast<u16>(64 * i + (i * (256 - i) >> (6 + channel)) + (i == 100 ? 500 : 0));
  return curves;
}

TEST(PanelCalibration, ReadsThePackedCurves) {
  for (const auto& codes : {std::span(host::kVariableLengthCodes), std::span(host::kFixedLengthCodes)}) {
    const std::vector<u8> stream = host::pack_curves(measured(), codes);
    PanelResponseCurves curves{};
    ASSERT_TRUE(HuffmanDecoder::decompress(stream, curves));
    EXPECT_EQ(curves, measured());
    for (const std::size_t length : {std::size_t{0}, std::size_t{11}, std::size_t{12}, stream.size() / 2}) {
      native_syslog.clear();
      EXPECT_FALSE(HuffmanDecoder::decompress(std::span(stream).first(length), curves)) << length;
      EXPECT_EQ(native_syslog, std::vector<std::string>{"decompress: Decode read beyond input\n"}) << length;
    }
  }
}

TEST(PanelCalibration, RejectsInvalidCodeLengths) {
  host::HuffmanCode too_many[8], too_few[8];
  std::ranges::copy(host::kFixedLengthCodes, too_many);
  std::ranges::copy(host::kFixedLengthCodes, too_few);
  too_many[6].length = too_many[7].length = 2;
  too_few[0].length = 8;
  PanelResponseCurves curves;
  EXPECT_FALSE(HuffmanDecoder::decompress(host::pack_curves(measured(), too_many), curves));
  EXPECT_FALSE(HuffmanDecoder::decompress(host::pack_curves(measured(), too_few), curves));
}
}  // namespace
