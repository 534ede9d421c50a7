// Describes an active link. Used by the services of the link, the host and the event log.
#pragma once
#include <array>

#include "display/av/base/names.h"

// Rates have 16 fractional bits.
struct TimingAxis {
  u32 total, active, sync_width, back_porch, front_porch;
  // Horizontal axis: line rate in kHz, vertical axis: frame rate in Hz. The line rate of the built-in panel is wrong,
  // because it is in Hz and exceeds the range of this field.
  u32 rate;
  u32 polarity;  // 1: the sync pulses are positive
  u32 pixel_repetition;
};

struct TimingRecord {
  enum Flag : u32 { kInterlaced = 1, kSplitIntoHalves = 1 << 8 };

  u32 flags;
  // Horizontal and vertical; the vertical one counts the lines of a whole frame, even if interlaced.
  std::array<TimingAxis, 2> axes;
  u32 pixel_clock;  // Hz
  u32 aspect_ratio, scan;

  bool is_interlaced() const { return flags & kInterlaced; }
};
static_assert(sizeof(TimingRecord) == 80);

struct ColourRecord {
  enum : u32 { kSupportsCompression = 1 };

  u32 depth, encoding, range, colorimetry, transfer_function;
  u32 flags;
  u32 unused[2];
};
static_assert(sizeof(ColourRecord) == 32);

struct VideoLinkData {
  enum Flag : u8 { kCompressed = 1, kVariableRefreshRate = 2 };
  static constexpr u32 kLinkId = 0xFFF;

  u8 mode;
  u8 flags;
  u8 unused1[2];
  u32 test_mode;
  ColourRecord colour;
  TimingRecord timing;
  u32 id;
  u16 bits_per_pixel;  // in sixteenths, for compressed links
  u16 unused2;
  std::array<u8, 128> compression;
};
static_assert(sizeof(VideoLinkData) == 256);

struct AudioLinkData {
  u32 format, channels, sample_size, sample_rate;
  u32 unused1;
  u32 fifth;  // set with `setAudioField5`, otherwise unused; all bits set: unknown
  u32 unused2[2];
};
static_assert(sizeof(AudioLinkData) == 32);

struct LinkRecord {
  u64 time;  // time at which the link was prepared, in microseconds
  u32 kind;  // see PYXAVElementKind
  u32 unused;
  union {
    VideoLinkData video;
    AudioLinkData audio;
  };
};
static_assert(sizeof(LinkRecord) == 272);
