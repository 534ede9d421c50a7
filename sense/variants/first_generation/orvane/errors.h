// The error counters of the primary optical front end, as the host reads them.
#pragma once
#include "common/saturating.h"

// Indices of the errors in the log.
enum OrvaneErrorCounter : u32 {
  kMonitoredSlotSaturations = 0,
  kSaturations = 1,
  kStatusBit10 = 2,
  kTagBit8 = 3,
  kUnconfirmedChipStops = 4,
  kQueueOverflows = 5,
  kStatusBit1 = 6,
  kMonitor1Unhealthy = 7,
  kStatusBit12 = 8,
  kFrameTimeouts = 9,
  kMaxQueuedFrames = 10,
  kBadChecksums = 11,
  kFailedBringUps = 12,
  kUnexpectedRestarts = 13,
  kStatusBit2 = 14,
  kStatusBit13 = 15,
  kStatusBit11 = 16,
  kTagBit9 = 17,
  kTagBit29 = 18,
  kTagBit28 = 19,
  kStatusBit6 = 20,
  kMonitor2Unhealthy = 22,
  kStatusBit15 = 23,
  kResets = 24,
  kFramesWithoutStart = 25,
  kDuplicateFrames = 26,
  kTagBit9Saturated = 27,
  kTagBit9Unsaturated = 28,
  kSaturatedWithoutTagBit9 = 29,
  kSecondStatusBit0 = 30,
  kOrvaneErrorCount
};

// Indices in the statistics that belong to no error.
enum OrvaneStatistic : u32 {
  kQueueGrowth = 26,
  kLedCutoffs = 33,
  kLedRestorations = 34,
  kLedOffDurations = 35
};

struct OrvaneErrors {
  SaturatingCounter log[kOrvaneErrorCount], statistics[44];

  void count(OrvaneErrorCounter error);  // adds one to the error's counter in the log and in the statistics
  void count_in_statistics(OrvaneErrorCounter error);
  void record_queue_level(u32 max_queued, u32 rise);
};
