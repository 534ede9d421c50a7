// Counters of the crown's device. The host can read most of them in two places: from the device itself
// (`merva_counters`) and among the statistics of all devices (`merva_statistics`). Clearing the device's counters
// clears both; clearing the statistics keeps the device's counters.
#pragma once
#include "sense/merva/sensor/counters.h"

enum MervaCounter : u32 {
  kMervaDroppedFrames,
  kMervaFailedReports,
  kMervaMaxQueuedFrames,  // maximum number of waiting frames
  kMervaFailedDetents,
  kMervaSentDetents,
  kMervaTimedOutDetents,    // detents that timed out after one second
  kMervaSuppressedDetents,  // detents that were suppressed because they followed another one too closely
  kMervaWatchdogExpiries,   // expiries of the device's watchdog
  kMervaCounterCount
};
extern SaturatingCounter merva_counters[kMervaCounterCount];

extern struct MervaStatistics {
  SaturatingCounter dropped_frames, failed_reports, expiries;
  SaturatingCounter collections, orientations;
  u32 queue_growth;  // by how much the maximum number of waiting frames has risen
  u32 zero;
  SaturatingCounter sent_detents, failed_detents;
} merva_statistics;
static_assert(sizeof(MervaStatistics) == 36);

void merva_increment_counter(MervaCounter counter);

// `starts` counts how often the detection of turns has begun to collect the crown's steps, and `ends` how often it has
// stopped.
extern struct MervaDetectionCounts { u16 starts, ends; } merva_detection_counts;

void merva_counters_clear();
