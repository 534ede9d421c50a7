// What the host has decided about the optical core. Changes count from the next frame on.
#pragma once
#include "common/types.h"

constexpr u32 kEverything = 0x0FFF'FFFF;

struct OpticalSettings {
  u32 frame_reports;      // which frames it wants: bits of FrameReportBit, or everything
  u32 algorithm_reports;  // frames as these algorithms get them
  u8 wakes_for_frames;
  u8 report_tag;
  u8 enables[4];  // frames of algorithms, motion samples, frame records, motion statistics
  u8 debug_frames;

  // Frames are released with the host's time: from the next one on it counts from `base`.
  struct [[gnu::packed]] {
    u8 is_host_time;
    u64 base;
  } release;
  bool has_new_base;
};
extern OpticalSettings optical_settings;

// What the host says of the board. The generations begin with other values.
struct OpticalBoard {
  u32 device_name, board_revision, calibration_group;
};
extern OpticalBoard optical_board;
enum OpticalEnable { kAlgorithmFrames, kMotionSamples, kFrameRecords, kMotionStatistics };

u64 optical_release_time(u64 frame_time);

// Whether the host wants a frame that comes while these algorithms run in these modes.
bool optical_wants_frame(u32 running, u32 enabled);
