// Numbers for the properties of colours in link records, and sets of these numbers, with one bit for each.
#pragma once
#include <initializer_list>

#include "common/types.h"

enum AVEncoding : u32 {
  kEncodingRgb = 0,
  kEncoding420 = 1,
  kEncoding422 = 2,
  kEncoding444 = 3,
  kEncodingDolby = 4,
  kEncodingDolbyHdmi = 5,  // transmitted as another encoding, like all encodings whose names end in Hdmi
  kEncoding422DisplayPort = 6,
  kEncoding422Hdmi = 7,
  kEncodingDolby422 = 8,
  kEncodingDolby422DisplayPort = 9,
  kEncodingDolby422Hdmi = 10,
  kEncodingDolby444 = 11,
  kEncodingDolbyRgb = 12,
  // GRGB subpixels that are transmitted as 4:2:2. The names contain the colour of even lines.
  kEncodingGrgbEvenBlue = 13,
  kEncodingGrgbEvenRed = 14,
  kEncodingCount = 15,
};

enum AVRange : u32 { kRangeFull = 0, kRangeLimited = 1, kRangeCount = 2 };

enum AVColorimetry : u32 {
  kBt601 = 0,
  kBt709 = 1,
  kXvYcc601 = 2,
  kXvYcc709 = 3,
  kSYcc601 = 4,
  kAdobeYcc601 = 5,
  kBt2020ConstantYcc = 6,
  kBt2020Ycc = 7,
  kDolbyColorimetry = 8,
  kBt2020Rgb = 9,
  kSRgb = 10,
  kAdobeRgb = 13,
  kDefaultRgb = 16,
  kColorimetryCount = 17,
};

enum AVTransferFunction : u32 { kSdr = 0, kHdrGamma = 1, kPq = 2, kHlg = 3, kTransferFunctionCount = 4 };

// A set of depths has a bit for the index of each depth, not for its number of bits.
enum AVDepth : u32 { kDepth6 = 0, kDepth8 = 1, kDepth10 = 2, kDepth12 = 3, kDepth16 = 4, kDepthCount = 5 };
constexpr u8 kBitsPerComponent[kDepthCount] = {6, 8, 10, 12, 16};

constexpr u32 bit_mask(std::initializer_list<u32> numbers) {
  u32 bits = 0;
  for (const u32 number : numbers) bits |= 1u << number;
  return bits;
}
constexpr bool has_bit(u32 set, u32 number) { return set >> number & 1; }
