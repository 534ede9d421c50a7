// A part of the motion log in the format that the host receives.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] MotionLogChunk {
  enum : u8 { kIsLastChunk = 1, kHasLostRecords = 2 };
  static constexpr u32 kMaxWords = 16;
  // Number of bits in a record's last word that contain the text's address; the bits above contain the number of
  // arguments.
  static constexpr u32 kTextAddressBitCount = 24;

  u8 code = 2;
  u8 flags;
  u16 count;
  u32 number;
  u32 words[kMaxWords];
};
static_assert(sizeof(MotionLogChunk) == 72);
