// Settings of the host for the optical software. Changes apply from the next frame on.
#pragma once
#include "common/types.h"

constexpr u32 kAllFrameReportsMask = 0x0FFF'FFFF;

struct OpticalSettings {
  u32 frame_reports;      // a bit for each combination of modes and algorithms, or kAllFrameReportsMask
  u32 algorithm_reports;  // a bit for each algorithm whose frames are reported
  u8 wakes_for_frames;
  u8 report_tag;
  // Whether the host receives each kind of record; indexed by OpticalRecordKind.
  u8 enables[4];
  u8 debug_frames;

  // Whether frames are sent with the host's time instead of the firmware's. The first frame after this setting gets the
  // time `base`.
  struct [[gnu::packed]] {
    u8 is_host_time;
    u64 base;
  } report_clock;
  bool has_new_base;
};
extern OpticalSettings optical_settings;

// The host's description of the board. The initial values depend on the generation.
struct OpticalBoardInfo {
  u32 device_name, board_revision, calibration_group;
};
extern OpticalBoardInfo optical_board;
enum OpticalRecordKind { kAlgorithmFrames, kMotionSamples, kFrameRecords, kMotionStatistics };

u64 optical_report_time(u64 frame_time);

// Returns whether the current frame is reported to the host, which selects frames by the running algorithms and enabled
// modes (`frame_reports`). Both parameters are bit masks.
bool optical_is_frame_reported(u32 running, u32 enabled);
