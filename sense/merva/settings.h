// Settings of the host for the crown.
#pragma once
#include "common/types.h"

enum MervaRunState : u8 {
  kMervaOff,
  kMervaTrackingTurns,     // detects turns
  kMervaDetectingTurn,     // waits for a turn that shows how the watch is worn
  kMervaHostControlsChip,  // the host controls the chip
};
enum MervaSummaryMode : u8 { kMervaAlwaysSummarise, kMervaSummariseCrownSteps, kMervaNoTrackingSummaries };
enum MervaBaselineMode : u8 { kMervaTrackedBaseline, kMervaCalibratedBaseline, kMervaNoBaseline };

#pragma pack(push, 1)
struct MervaDetentGeneratorSettings {
  u8 is_on = 0;
  u32 period = 0;  // in frames
  s16 steps = 0;
  u32 duration = 0;  // in microseconds
};
#pragma pack(pop)
static_assert(sizeof(MervaDetentGeneratorSettings) == 11);

// The host changes these settings with requests. After the host has sent the calibration,
// apply_calibrated_defaults() sets `dead_band`, `contrast`, `baseline` and `orientation`.
struct MervaSettings {
  MervaRunState run_state = kMervaOff;
  u8 adjusts_exposure = 1;
  u8 rate = 0;  // 0: depends on the speed; other values: see merva_rate_index_for_setting()
  u8 timer_paces_summaries = 0;
  u8 summaries = kMervaSummariseCrownSteps;
  u8 reports_angles = 0, reports_images = 0;
  u8 saves_power = 0;  // whether to save power while waiting for a turn
  u8 report_tag = 0;

  struct {
    u8 are_sent = 0, are_reported = 0;
    u16 threshold = 9;       // in steps
    u16 min_pause = 15'000;  // in microseconds
    MervaDetentGeneratorSettings generator = {};
  } detents;

  struct {
    u8 is_on = 0;
    s16 limit = 0;  // in steps
    u64 decay = 0;  // in microseconds
  } dead_band;

  s32 contrast = 0;  // the contrast that the exposure control aims at
  u8 baseline = kMervaTrackedBaseline;

  struct {
    s16 threshold = 0;  // in steps
    u8 is_inverted = 0, filters = 0, counts_both_directions = 0;
  } orientation;

  void apply_calibrated_defaults();
};
extern MervaSettings merva_settings;

u32 merva_rate_index_for_setting(u8 setting);
