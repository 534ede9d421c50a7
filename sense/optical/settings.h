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
  bool is_suspended;  // nothing happens with frames
};
extern OpticalSettings optical_settings;
enum OpticalEnable { kAlgorithmFrames, kMotionSamples, kFrameRecords, kMotionStatistics };

// Whether the host wants a frame that comes while these algorithms run in these modes.
bool optical_wants_frame(u32 running, u32 enabled);
