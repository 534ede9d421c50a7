#include "display/av/interface/link_data.h"

namespace {
constexpr u64 kAllCompressionFieldsMask = field_bit(kIsCompressedField) | kCompressionFieldsMask;
}

void LinkDataPerDirection::load(u32 direction, const VideoLinkData& link, u64 now) {
  constexpr u64 kNotBitsPerPixel = 0x1'FFFF'E7FF;
  records_[direction] = {.time = now, .kind = kAvVideo, .video = link};
  specified_[direction] = kNotBitsPerPixel;
}

// Resets the fields of the timing or of the colour mode. Also resets the compression, which depends on both.
void LinkDataPerDirection::reset(u64 fields, u32 direction) {
  VideoLinkData& link = video(direction);
  link.flags &= static_cast<u8>(~VideoLinkData::kCompressed);
  link.bits_per_pixel = link.unused2 = 0;
  link.compression = {};
  if (fields == kTimingFieldsMask) {
    link.timing = {};
    link.flags &= static_cast<u8>(~VideoLinkData::kVariableRefreshRate);
    fields |= field_bit(kHasVariableRefreshRateField);
  } else {
    link.colour = {};
  }
  specified_[direction] &= ~(fields | kAllCompressionFieldsMask);
}

IoStatus LinkDataPerDirection::setTimingElement(const PYXAVVideoTimingElement* element, u32 direction) {
  if (!element || direction > kAvAllDirections) return IoStatus::bad_argument;
  const bool is_for_all = direction == kAvAllDirections;
  for (u32 d = 0; d < kAvDirectionCount; ++d)
    if (is_for_all || d == direction) reset(kTimingFieldsMask, d);
  const u32 target = is_for_all ? u32{kAvUpstream} : direction;
  video(target).timing = element->timingData();
  specified_[target] |= kTimingFieldsMask;
  if (target == kAvUpstream && element->hasDownstream())
    return setTimingElement(&element->downstreamOrSelf(), kAvDownstream);
  return IoStatus::ok;
}

IoStatus LinkDataPerDirection::setColorElement(const PYXAVVideoColorElement* element, u32 direction) {
  if (!element || direction > kAvAllDirections) return IoStatus::bad_argument;
  const bool is_for_all = direction == kAvAllDirections;
  for (u32 d = 0; d < kAvDirectionCount; ++d)
    if (is_for_all || d == direction) reset(kColourFieldsMask, d);
  const u32 target = is_for_all ? u32{kAvUpstream} : direction;
  video(target).colour = element->colorData();
  specified_[target] |= kColourFieldsMask;
  if (target == kAvUpstream && element->hasDownstream())
    return setColorElement(&element->downstreamOrSelf(), kAvDownstream);
  return IoStatus::ok;
}

u8 LinkDataPerDirection::copy_unset_fields_from_upstream(u32 direction) {
  u8 filled = 0;
  if (direction == kAvUpstream) return filled;
  const VideoLinkData& first = video(kAvUpstream);
  VideoLinkData& link = video(direction);
  if (!(specified_[direction] & kTimingFieldsMask)) {
    link.timing = first.timing;
    specified_[direction] |= specified_[kAvUpstream] & kTimingFieldsMask;
    filled |= kTiming;
  }
  if (!(specified_[direction] & kColourFieldsMask)) {
    link.colour = first.colour;
    specified_[direction] |= specified_[kAvUpstream] & kColourFieldsMask;
    filled |= kColour;
  }
  return filled;
}

u32 TimingAxis::*LinkDataPerDirection::field_member(TimingAxisField field) {
  constexpr u32 TimingAxis::*kPlaces[] = {
      &TimingAxis::total,      &TimingAxis::active, &TimingAxis::front_porch, &TimingAxis::sync_width,
      &TimingAxis::back_porch, &TimingAxis::rate,   &TimingAxis::polarity,    &TimingAxis::pixel_repetition};
  return kPlaces[static_cast<u8>(field)];
}

// Sets a field of an axis and updates the fields that depend on it. A new refresh rate or line rate changes the pixel
// clock and the rate of the other axis. Other fields change the totals and both rates.
void LinkDataPerDirection::set(TimingAxisField field, u32 axis, u32 value, u32 direction) {
  if (axis > 1 || direction >= kAvDirectionCount) return;
  TimingRecord& timing = video(direction).timing;
  timing.axes[axis].*field_member(field) = value;
  specified_[direction] |=
      field_bit((axis ? kVerticalTotalField : kHorizontalTotalField) + static_cast<u8>(field));
  switch (field) {
    case TimingAxisField::polarity: return;
    case TimingAxisField::rate: set_axis_rate(axis, value, timing); return;
    case TimingAxisField::total:
    case TimingAxisField::pixel_repetition: PYXAV::computeTimingRates(timing); return;
    default: PYXAV::completeTimingTotals(timing); return;
  }
}

void LinkDataPerDirection::set_axis_rate(u32 axis, u32 rate, TimingRecord& timing) {
  constexpr u32 kKilo = 1000, kHalf = 0x8000;
  auto& [horizontal, vertical] = timing.axes;
  const u64 line = (horizontal.pixel_repetition + 1) * horizontal.total;
  u64 clock;  // pixel clock with 16 fractional bits
  if (axis) {
    clock = line * vertical.total * rate;
    if (timing.is_interlaced()) clock /= 2;
    horizontal.rate = line ? static_cast<u32>(clock / (line * kKilo)) : 0;
  } else {
    clock = line * rate * kKilo;
    vertical.rate = line && vertical.total ? static_cast<u32>(clock / (line * vertical.total)) : 0;
  }
  timing.pixel_clock = static_cast<u32>((clock + kHalf) >> 16);
}

void LinkDataPerDirection::set_interlaced(bool is_interlaced, u32 direction) {
  if (direction >= kAvDirectionCount) return;
  TimingRecord& timing = video(direction).timing;
  timing.flags =
      is_interlaced ? timing.flags | TimingRecord::kInterlaced : timing.flags & ~TimingRecord::kInterlaced;
  mark_specified(kIsInterlacedField, direction);
  PYXAV::computeTimingRates(timing);
}

u32 LinkDataPerDirection::get(TimingAxisField field, u32 axis, u32 direction) const {
  return axis > 1 || direction >= kAvDirectionCount
             ? 0
             : records_[direction].video.timing.axes[axis].*field_member(field);
}

namespace {
constexpr u32 ColourRecord::*kColourMembers[] = {&ColourRecord::depth, &ColourRecord::encoding,
                                                 &ColourRecord::range, &ColourRecord::colorimetry};
}

void LinkDataPerDirection::set(ColourField field, u32 value, u32 direction) {
  if (direction >= kAvDirectionCount) return;
  const u8 number = static_cast<u8>(field);
  video(direction).colour.*kColourMembers[number] = value;
  specified_[direction] |= field_bit(kColourDepthField + number);
}
u32 LinkDataPerDirection::get(ColourField field, u32 direction) const {
  constexpr u32 kUnknownColorimetry = 10;
  if (direction >= kAvDirectionCount) return field == ColourField::colorimetry ? kUnknownColorimetry : 0;
  return records_[direction].video.colour.*kColourMembers[static_cast<u8>(field)];
}

void LinkDataPerDirection::set_flag(VideoLinkData::Flag flag, bool on, u32 direction) {
  u8& flags = video(direction).flags;
  flags = static_cast<u8>(on ? flags | flag : flags & ~flag);
  mark_specified(flag == VideoLinkData::kCompressed ? kIsCompressedField : kHasVariableRefreshRateField,
                 direction);
}
