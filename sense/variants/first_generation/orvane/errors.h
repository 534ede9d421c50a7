// The error counters of the primary optical front end, as the host reads them.
#pragma once
#include "common/saturating.h"

// Indices of the errors in the log.
enum OrvaneErrorCounter : u32 {
  kMonitoredSlotSaturations = 0,
  kUnmonitoredSlotSaturations = 1,
  kUnknownStatusBit10 = 2,
  kUnknownTagBit8 = 3,
  kUnconfirmedChipStops = 4,
  kQueueOverflows = 5,
  kUnknownStatusBit1 = 6,
  kMonitor1Bit0Missing = 7,
  kUnknownStatusBit12 = 8,
  kFrameTimeouts = 9,
  kMaxQueuedFrames = 10,
  kBadChecksums = 11,
  kFailedBringUps = 12,
  kUnexpectedRestarts = 13,
  kUnknownStatusBit2 = 14,
  kUnknownStatusBit13 = 15,
  kUnknownStatusBit11 = 16,
  kUnknownTagBit9 = 17,
  kUnknownTagBit29 = 18,
  kUnknownTagBit28 = 19,
  kUnknownStatusBit6 = 20,
  kMonitor2Bit0Missing = 22,
  kUnknownStatusBit15 = 23,
  kResets = 24,
  kFramesWithoutStart = 25,
  kDuplicateFrames = 26,
  kUnknownTagBit9Saturated = 27,
  kUnknownTagBit9Unsaturated = 28,
  kSaturatedWithoutUnknownTagBit9 = 29,
  kUnknownSecondStatusBit0 = 30,
  kOrvaneErrorCount
};

// Indices in the statistics that belong to no error.
enum OrvaneStatistic : u32 {
  kQueueGrowth = 26,
  kLedCutoffs = 33,
  kLedRestorations = 34,
  kLedCutoffsByDuration = 35
};

struct OrvaneErrors {
  SaturatingCounter log[kOrvaneErrorCount], statistics[44];

  void count(OrvaneErrorCounter error);  // adds one to the error's counter in the log and in the statistics
  void count_in_statistics(OrvaneErrorCounter error);
  void record_queue_level(u32 max_queued, u32 rise);
};
