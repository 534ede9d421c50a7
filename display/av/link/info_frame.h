// A packet that is sent between the pictures and contains data about them for the display.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] InfoFrame {
  static constexpr u32 kFirstType = 0x80, kTypeCount = 8;

  u32 type;
  u8 version, length, checksum;
  u8 payload[28];
};
static_assert(sizeof(InfoFrame) == 35);

// Identifies a kind of info frame, to ask whether a link supports it: type, length and the three-byte identifier of the
// vendor.
constexpr u64 info_frame_id(u32 type, u32 length = 0, u32 vendor = 0) {
  return type | u64{length} << 32 | u64{vendor} << 40;
}
constexpr u64 kDynamicRangeInfoFrameId = info_frame_id(0x87, 26);
