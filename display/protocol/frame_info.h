// Transfers to the host what the display's controller has reported about many frames.
#pragma once
#include "display/protocol/call.h"

struct [[gnu::packed]] FrameInfo {
  u64 time;  // the time on the clock of the display's controller
  u8 unused0[20];
  u16 low_value;
  u8 frame;
  std::array<u8, 2> values;
  u8 unused1[4];
  std::array<u8, 2> more_values;
  u8 unused2[16];
};
static_assert(sizeof(FrameInfo) == 55);

struct [[gnu::packed]] FrameInfoChunk {
  static constexpr u32 kMaxRecords = 100;
  std::array<FrameInfo, kMaxRecords> records;
  u32 size, count;  // `size` is in bytes; `count` is the number of records in use
};
static_assert(sizeof(FrameInfoChunk) == 5508);

struct [[gnu::packed]] FrameInfoFile {
  char path[28];
  u32 unused[9];
};
static_assert(sizeof(FrameInfoFile) == 64);

namespace driver_calls {
// These calls return 0 if the host does not want the records.
inline constexpr Call<'D114', u32(u64, u32, u32)> frame_info_start;
inline constexpr Call<'D115', u32(const FrameInfoChunk& chunk)> frame_info_chunk;
inline constexpr Call<'D116', u32(const FrameInfoFile& file)> frame_info_end;
}  // namespace driver_calls
