// What the crown's device counts. The host reads most of it twice: from the device itself and among the statistics of all
// devices, which are cleared for themselves.
#pragma once
#include "sense/merva/sensor/counters.h"

enum MervaCounter : u32 {
  kMervaDroppedFrames,
  kMervaFailedReports,
  kMervaMostFrames,  // that have waited, which is no count
  kMervaFailedDetents,
  kMervaSentDetents,
  kMervaSlowDetents,   // given up after a second
  kMervaQuickDetents,  // held back because they came too soon after another one
  kMervaExpiries,      // of the watchdog
  kMervaCounters
};
extern Saturating merva_counters[kMervaCounters];

extern struct MervaStatistics {
  Saturating dropped_frames, failed_reports, expiries;
  Saturating collections, orientations;
  u32 queue_growth;  // of all times that more frames waited than before
  u32 zero;
  Saturating sent_detents, failed_detents;
} merva_statistics;
static_assert(sizeof(MervaStatistics) == 36);

void merva_count(MervaCounter counter);

// How often the detection of a turn has begun to count steps, and has given up.
extern struct MervaDetectionCounts { u16 entries, returns; } merva_detection_counts;

void merva_counters_clear();
