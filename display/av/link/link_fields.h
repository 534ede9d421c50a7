// The numbers of a link's fields. A set of fields, such as those that differ between two links, is a mask with
// `field_bit` of each.
#pragma once
#include "display/av/link/link_record.h"

enum VideoLinkField : u8 {
  kLinkModeField = 0,
  kTestModeField = 1,
  kColourDepthField = 2,
  kPixelEncodingField = 3,
  kSignalRangeField = 4,
  kColorimetryField = 5,
  kTransferFunctionField = 6,
  kSupportsCompressionField = 7,
  kIsCompressedField = 8,
  kBitsPerPixelField = 9,
  kCompressionSettingsField = 10,
  kIsSplitIntoHalvesField = 11,
  kLinkIdField = 12,
  // Eight fields for each axis: total, active, front porch, sync width, back porch, rate, polarity, repetition
  kHorizontalTotalField = 13,
  kHorizontalActiveField = 14,
  kHorizontalFrontPorchField = 15,
  kVerticalTotalField = 21,
  kPixelClockField = 29,
  kAspectRatioField = 30,
  kScanField = 31,
  kIsInterlacedField = 32,
  kHasVariableRefreshRateField = 33,
};
constexpr u64 field_bit(u32 field) { return u64{1} << field; }

constexpr u64 kColourFieldsMask = 0xFC, kTimingFieldsMask = 0x1'FFFF'E000, kCompressionFieldsMask = 0x700;

namespace PYXAV {
// Return a set of the fields that differ, with one bit for each.
u64 compareVideoLinkData(const VideoLinkData& a, const VideoLinkData& b);
u32 compareAudioLinkData(const AudioLinkData& a, const AudioLinkData& b);
}  // namespace PYXAV
