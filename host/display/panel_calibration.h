// Creates calibration data for the panel in the format of the factory (display/blocks/colour/calibration_stream.h).
#pragma once
#include <string_view>
#include <vector>

#include "display/blocks/colour/calibration_stream.h"

namespace host {

// A code for the difference between two values. There are codes for -3 to 3, and one that announces a complete value.
// `bits` begins with the first bit in the stream.
struct HuffmanCode {
  u32 length;
  std::string_view bits;
};
inline constexpr HuffmanCode kVariableLengthCodes[] = {{1, "0"},       {2, "10"},     {3, "110"},
                                                       {4, "1110"},    {5, "11110"},  {6, "111110"},
                                                       {7, "1111110"}, {7, "1111111"}};
inline constexpr HuffmanCode kFixedLengthCodes[] = {{3, "011"}, {3, "010"}, {3, "000"}, {3, "001"},
                                                    {3, "101"}, {3, "100"}, {3, "110"}, {3, "111"}};

std::vector<u8> pack_curves(const PanelResponseCurves& curves,
                            std::span<const HuffmanCode, 8> codes = kFixedLengthCodes);
// Returns the value of the host's property "gamma-calibration-lut": a header and the packed curves.
std::vector<u8> panel_calibration(const PanelResponseCurves& curves);

}  // namespace host
