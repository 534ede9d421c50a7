// The error counters of the primary optical front end, as the host reads them.
#pragma once
#include "common/saturating.h"

// Indices of the errors in the log.
enum OrvaneError : u32 {
  kWatchedSaturations = 0,
  kSaturations = 1,
  kStatus10 = 2,
  kTag8 = 3,
  kUnconfirmedStops = 4,
  kQueueOverflows = 5,
  kStatus1 = 6,
  kUnhealthy = 7,
  kStatus12 = 8,
  kSilences = 9,
  kMaxQueued = 10,
  kBadChecksums = 11,
  kFailedBringUps = 12,
  kUnexpectedRestarts = 13,
  kStatus2 = 14,
  kStatus13 = 15,
  kStatus11 = 16,
  kTag9 = 17,
  kTag29 = 18,
  kTag28 = 19,
  kStatus6 = 20,
  kSecondUnhealthy = 22,
  kStatus15 = 23,
  kResets = 24,
  kMissingStarts = 25,
  kDuplicates = 26,
  kTag9Saturated = 27,
  kTag9Alone = 28,
  kSaturatedAlone = 29,
  kSecondStatus0 = 30,
  kOrvaneErrors
};

// Indices in the statistics that belong to no error.
enum OrvaneStatistic : u32 { kQueueRises = 26, kTrips = 33, kReleases = 34, kDarkTimes = 35 };

struct OrvaneErrors {
  Saturating log[kOrvaneErrors], statistics[44];

  void count(OrvaneError error);  // adds one to the error's counter in the log and in the statistics
  void count_in_statistics(OrvaneError error);
  void record_queue_level(u32 max_queued, u32 rise);
};
