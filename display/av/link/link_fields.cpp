#include "display/av/link/link_fields.h"

#include <cstring>

namespace {
struct Place {
  u8 field;
  u8 offset;
  u32 mask = ~0u;  // selects the bits of the field in the word at `offset`
};

constexpr u8 kColour = offsetof(VideoLinkData, colour), kTiming = offsetof(VideoLinkData, timing);
constexpr u8 kAxes = kTiming + offsetof(TimingRecord, axes);

constexpr Place kPlaces[] = {
    {kFieldMode, 0, 0xFF},
    {kFieldCompressed, 0, VideoLinkData::kCompressed << 8},
    {kFieldVariableRate, 0, VideoLinkData::kVariableRate << 8},
    {kFieldTestMode, offsetof(VideoLinkData, test_mode)},
    {kFieldDepth, kColour + offsetof(ColourRecord, depth)},
    {kFieldEncoding, kColour + offsetof(ColourRecord, encoding)},
    {kFieldRange, kColour + offsetof(ColourRecord, range)},
    {kFieldColorimetry, kColour + offsetof(ColourRecord, colorimetry)},
    {kFieldTransfer, kColour + offsetof(ColourRecord, transfer_function)},
    {kFieldColourFlag, kColour + offsetof(ColourRecord, flags), 1},
    {kFieldSplit, kTiming, TimingRecord::kSplit},
    {kFieldInterlaced, kTiming, TimingRecord::kInterlaced},
    {kFieldPixelClock, kTiming + offsetof(TimingRecord, pixel_clock)},
    {kFieldAspectRatio, kTiming + offsetof(TimingRecord, aspect_ratio)},
    {kFieldScan, kTiming + offsetof(TimingRecord, scan)},
    {kFieldId, offsetof(VideoLinkData, id), VideoLinkData::kLinkId},
    {kFieldBitsPerPixel, offsetof(VideoLinkData, bits_per_pixel), 0xFFFF},
};

// Offsets of an axis' fields, in the order of their bits in VideoField
constexpr u8 kAxisPlaces[] = {offsetof(TimingAxis, total),       offsetof(TimingAxis, active),
                              offsetof(TimingAxis, front_porch), offsetof(TimingAxis, sync_width),
                              offsetof(TimingAxis, back_porch),  offsetof(TimingAxis, rate),
                              offsetof(TimingAxis, polarity),    offsetof(TimingAxis, repetition)};

template <typename Record>
u32 difference(const Record& a, const Record& b, std::size_t offset) {
  u32 words[2];
  std::memcpy(&words[0], reinterpret_cast<const std::byte*>(&a) + offset, sizeof(u32));
  std::memcpy(&words[1], reinterpret_cast<const std::byte*>(&b) + offset, sizeof(u32));
  return words[0] ^ words[1];
}
}  // namespace

u64 PYXAV::compareVideoLinkData(const VideoLinkData& a, const VideoLinkData& b) {
  u64 changes = 0;
  for (const auto& [field, offset, mask] : kPlaces)
    if (difference(a, b, offset) & mask) changes |= field_bit(field);
  for (u32 axis = 0; axis < 2; ++axis)
    for (u32 i = 0; i < std::size(kAxisPlaces); ++i)
      if (difference(a, b, kAxes + axis * sizeof(TimingAxis) + kAxisPlaces[i]))
        changes |= field_bit((axis ? kFieldVertical : kFieldHorizontal) + i);
  if (a.compression != b.compression) changes |= field_bit(kFieldCompression);
  return changes;
}

u32 PYXAV::compareAudioLinkData(const AudioLinkData& a, const AudioLinkData& b) {
  constexpr u32 kFields = 6;
  u32 changes = 0;
  for (u32 i = 0; i < kFields; ++i)
    if (difference(a, b, i * sizeof(u32))) changes |= 1u << i;
  return changes;
}
