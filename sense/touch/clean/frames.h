// The frames of the clean glass, which only contain touches.
#pragma once
#include "sense/touch/clean/glass.h"

#pragma pack(push, 2)
struct CleanFrame {
  static constexpr u8 kFirstFrameType = 0x90, kLastFrameType = 0x91;
  enum Flags : u8 {
    kMayContainHand = 1 << 0,  // a whole hand may be on the glass, so touches have other limits
    kUpdateLargeObjectLatch = 1 << 4,
    kRequiresAnswer = 1 << 5,  // the firmware must answer the controller after reporting the frame's contacts
    kDropContacts = 1 << 6,
    kNoisy = 1 << 7,  // the frame contains noise, which `denoise_frame` should remove
  };

  u8 type = kLastFrameType;
  u8 number;
  u16 reserved0 = 0;
  u32 time;  // in milliseconds
  u8 for_host[4] = {};
  u8 reserved1[2] = {};
  u8 scans = 0;  // activity of the glass over some time; see track_activity()
  u8 value = 0;  // activity of the glass in this frame
  u8 flags = 0;
  u8 reserved2 = 0;
  s16 position[kCleanGlassNodeCount];
  s16 force[kCleanGlassNodeCount];
  u8 reserved3[12] = {};
};
#pragma pack(pop)
static_assert(sizeof(CleanFrame) == 198 && offsetof(CleanFrame, position) == 18 &&
              offsetof(CleanFrame, force) == 102);

// Removes noise from the frame. Not every image contains this function.
[[gnu::weak]] void denoise_frame(const CleanGlassGeometry& geometry, s16 (&nodes)[kCleanGlassNodeCount]);
