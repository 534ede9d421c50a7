// What the host has chosen for the crown.
#pragma once
#include "common/types.h"

enum MervaRunState : u8 {
  kMervaOff,
  kMervaTracking,   // follows turns
  kMervaDetecting,  // waits for one that tells how the watch is worn
  kMervaAccess,     // the host has the chip for itself
};
enum MervaSummaries : u8 { kMervaAlways, kMervaWithSteps, kMervaNotWhileTracking };
enum MervaBaseline : u8 { kMervaTrackedBaseline, kMervaCalibratedBaseline, kMervaNoBaseline };

#pragma pack(push, 1)
struct MervaDetentGenerator {
  u8 is_on = 0;
  u32 period = 0;  // frames
  s16 steps = 0;
  u32 duration = 0;  // microseconds
};
#pragma pack(pop)
static_assert(sizeof(MervaDetentGenerator) == 11);

// Those that are 0 here get their values once the host has handed over the calibration.
struct MervaSettings {
  MervaRunState run_state = kMervaOff;
  u8 adjusts_exposure = 1;
  u8 rate = 0;  // 0: as the speed needs it, others: see merva_rates
  u8 timer_paces_summaries = 0;
  u8 summaries = kMervaWithSteps;
  u8 reports_angles = 0, reports_images = 0;
  u8 saves_power = 0;  // while it waits for a turn
  u8 report_tag = 0;

  struct {
    u8 are_sent = 0, are_reported = 0;
    u16 threshold = 9;            // steps
    u16 shortest_pause = 15'000;  // microseconds
    MervaDetentGenerator generator = {};
  } detents;

  struct {
    u8 is_on = 0;
    s16 limit = 0;  // steps
    u64 decay = 0;  // microseconds
  } dead_band;

  s32 contrast = 0;  // that the exposure aims at
  u8 baseline = kMervaTrackedBaseline;

  struct {
    s16 threshold = 0;  // steps
    u8 is_inverted = 0, filters = 0, counts_both_ways = 0;
  } orientation;

  void calibrated();
};
extern MervaSettings merva_settings;

u32 merva_rate_for(u8 setting);
