/*
 * Finds out which fields differ between two link records and returns them as a set with one bit
 * for each field. The records are compared as 32-bit words at known offsets, with masks where
 * several fields share a word. For video, one table covers the general fields and another the
 * fields of both axes, so the tables must follow the layout of the records.
 */
#include "display/av/link/link_fields.h"

#include <cstring>

namespace {
struct FieldOffset {
  // The number of the field's bit in the result
  u8 field;
  // In bytes from the start of the record. An offset above 255 in the table is a compile error, as
  // braces forbid narrowing.
  u8 offset;
  u32 mask = ~0u;  // selects the bits of the field in the word at `offset`
};

constexpr u8 kColourOffset = offsetof(VideoLinkData, colour), kTimingOffset = offsetof(VideoLinkData, timing);
constexpr u8 kTimingAxesOffset = kTimingOffset + offsetof(TimingRecord, axes);

// The first word holds the mode in its lowest byte and the flags in the next, hence the shift by
// 8: a flag of value 2 is tested as 0x200. This relies on little-endian order.
constexpr FieldOffset kFieldOffsets[] = {
    {kLinkModeField, 0, 0xFF},
    {kIsCompressedField, 0, VideoLinkData::kCompressed << 8},
    {kHasVariableRefreshRateField, 0, VideoLinkData::kVariableRefreshRate << 8},
    {kTestModeField, offsetof(VideoLinkData, test_mode)},
    {kColourDepthField, kColourOffset + offsetof(ColourRecord, depth)},
    {kPixelEncodingField, kColourOffset + offsetof(ColourRecord, encoding)},
    {kSignalRangeField, kColourOffset + offsetof(ColourRecord, range)},
    {kColorimetryField, kColourOffset + offsetof(ColourRecord, colorimetry)},
    {kTransferFunctionField, kColourOffset + offsetof(ColourRecord, transfer_function)},
    {kSupportsCompressionField, kColourOffset + offsetof(ColourRecord, flags), 1},
    {kIsSplitIntoHalvesField, kTimingOffset, TimingRecord::kSplitIntoHalves},
    {kIsInterlacedField, kTimingOffset, TimingRecord::kInterlaced},
    {kPixelClockField, kTimingOffset + offsetof(TimingRecord, pixel_clock)},
    {kAspectRatioField, kTimingOffset + offsetof(TimingRecord, aspect_ratio)},
    {kScanField, kTimingOffset + offsetof(TimingRecord, scan)},
    {kLinkIdField, offsetof(VideoLinkData, id), VideoLinkData::kLinkId},
    {kBitsPerPixelField, offsetof(VideoLinkData, bits_per_pixel), 0xFFFF},
};

// Offsets of an axis' fields, in the order of their bits in VideoLinkField
constexpr u8 kTimingAxisFieldOffsets[] = {
    offsetof(TimingAxis, total),       offsetof(TimingAxis, active),
    offsetof(TimingAxis, front_porch), offsetof(TimingAxis, sync_width),
    offsetof(TimingAxis, back_porch),  offsetof(TimingAxis, rate),
    offsetof(TimingAxis, polarity),    offsetof(TimingAxis, pixel_repetition)};

// Copies the words because a cast pointer would break the aliasing rules. Four bytes from `offset`
// must lie within the record. XOR leaves the bits that differ: 0x0102 and 0x0100 give 2.
template <typename Record>
u32 differing_bits(const Record& a, const Record& b, std::size_t offset) {
  u32 words[2];
  std::memcpy(&words[0], reinterpret_cast<const std::byte*>(&a) + offset, sizeof(u32));
  std::memcpy(&words[1], reinterpret_cast<const std::byte*>(&b) + offset, sizeof(u32));
  return words[0] ^ words[1];
}
}  // namespace

u64 PYXAV::compareVideoLinkData(const VideoLinkData& a, const VideoLinkData& b) {
  u64 changes = 0;
  for (const auto& [field, offset, mask] : kFieldOffsets)
    if (differing_bits(a, b, offset) & mask) changes |= field_bit(field);
  // The position in the offset table is added to the axis' first field: a changed vertical front
  // porch has index 2 and sets bit `kVerticalTotalField` + 2.
  for (u32 axis = 0; axis < 2; ++axis)
    for (u32 i = 0; i < std::size(kTimingAxisFieldOffsets); ++i)
      if (differing_bits(a, b, kTimingAxesOffset + axis * sizeof(TimingAxis) + kTimingAxisFieldOffsets[i]))
        changes |= field_bit((axis ? kVerticalTotalField : kHorizontalTotalField) + i);
  // Longer than a word, so it is compared as a whole, and any changed byte sets the same bit.
  if (a.compression != b.compression) changes |= field_bit(kCompressionSettingsField);
  return changes;
}

// Here the bit is simply the position of the word: a change in the third sets 1 << 2, or 4.
// Reordering the members of `AudioLinkData` would change the meaning of the result.
u32 PYXAV::compareAudioLinkData(const AudioLinkData& a, const AudioLinkData& b) {
  constexpr u32 kFields = 6;
  u32 changes = 0;
  for (u32 i = 0; i < kFields; ++i)
    if (differing_bits(a, b, i * sizeof(u32))) changes |= 1u << i;
  return changes;
}
