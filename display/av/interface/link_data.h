// Contains the data of a video link for each section of the connection to the display (PYXAVDirection). The caller
// selects a timing and a colour mode of the display or sets single fields. The class remembers which fields were set.
#pragma once
#include "common/io_status.h"
#include "display/av/elements/timing.h"
#include "display/av/link/link_fields.h"

class LinkDataPerDirection {
 public:
  const LinkRecord& record(u32 direction) const { return records_[direction]; }
  LinkRecord& record(u32 direction) { return records_[direction]; }
  u64 specified_fields(u32 direction) const { return specified_[direction]; }
  void load(u32 direction, const VideoLinkData& link, u64 now);

  // Set the timing or colour mode of one section of the link (`direction`), or of all of them (kAvAllDirections). Some
  // elements are converted on the way to the display (`hasDownstream`). If such an element is set for the first
  // section, the last section gets the result of the conversion.
  IoStatus setTimingElement(const PYXAVVideoTimingElement* element, u32 direction);
  IoStatus setColorElement(const PYXAVVideoColorElement* element, u32 direction);

  // Copies the timing and the colour mode of the first section to a later section, unless fields of them were set for
  // the later section. Returns what was copied.
  enum CopiedParts : u8 { kTiming = 1, kColour = 2 };
  u8 copy_unset_fields_from_upstream(u32 direction);

  enum class TimingAxisField : u8 {
    total,
    active,
    front_porch,
    sync_width,
    back_porch,
    rate,
    polarity,
    pixel_repetition
  };
  void set(TimingAxisField field, u32 axis, u32 value, u32 direction);
  void set_interlaced(bool is_interlaced, u32 direction);
  u32 get(TimingAxisField field, u32 axis, u32 direction) const;

  enum class ColourField : u8 { depth, encoding, range, colorimetry };
  void set(ColourField field, u32 value, u32 direction);
  u32 get(ColourField field, u32 direction) const;

  void set_flag(VideoLinkData::Flag flag, bool on, u32 direction);
  void mark_specified(VideoLinkField field, u32 direction) { specified_[direction] |= field_bit(field); }

 private:
  VideoLinkData& video(u32 direction) { return records_[direction].video; }
  static u32 TimingAxis::*field_member(TimingAxisField field);
  void set_axis_rate(u32 axis, u32 rate, TimingRecord& timing);
  void reset(u64 fields, u32 direction);

  std::array<LinkRecord, kAvDirectionCount> records_{};
  std::array<u64, kAvDirectionCount> specified_{};  // fields that were set, as bits of VideoLinkField
};
