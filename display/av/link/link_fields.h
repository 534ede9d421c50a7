// The numbers of a link's fields. A set of fields, such as those that differ between two links, is a mask with
// `field_bit` of each.
#pragma once
#include "display/av/link/link_record.h"

enum VideoField : u8 {
  kFieldMode = 0,
  kFieldTestMode = 1,
  kFieldDepth = 2,
  kFieldEncoding = 3,
  kFieldRange = 4,
  kFieldColorimetry = 5,
  kFieldTransferFunction = 6,
  kFieldColourFlag = 7,
  kFieldCompressed = 8,
  kFieldBitsPerPixel = 9,
  kFieldCompression = 10,
  kFieldSplit = 11,
  kFieldLinkId = 12,
  // Eight fields for each axis: total, active, front porch, sync width, back porch, rate, polarity, repetition
  kFieldHorizontalTotal = 13,
  kFieldHorizontalActive = 14,
  kFieldHorizontalFrontPorch = 15,
  kFieldVerticalTotal = 21,
  kFieldPixelClock = 29,
  kFieldAspectRatio = 30,
  kFieldScan = 31,
  kFieldInterlaced = 32,
  kFieldVariableRate = 33,
};
constexpr u64 field_bit(u32 field) { return u64{1} << field; }

constexpr u64 kColourFieldsMask = 0xFC, kTimingFieldsMask = 0x1'FFFF'E000, kCompressionFieldsMask = 0x700;

namespace PYXAV {
// Return a set of the fields that differ, with one bit for each.
u64 compareVideoLinkData(const VideoLinkData& a, const VideoLinkData& b);
u32 compareAudioLinkData(const AudioLinkData& a, const AudioLinkData& b);
}  // namespace PYXAV
