// The error counters of the optical front end. The host reads the first kLoggedErrors counters as a log. The statistics
// for the host also contain all counters, except the unused ones 4 and 14.
#pragma once
#include "common/saturating.h"

enum BexiteError : u32 {
  // Too much light from a lamp that uses the external supply (supply.h). The chip reports this as a selector error.
  kSelectorErrors = 0,
  // The first of three counters, for the three kinds of error that the chip reports in a sample.
  kSampleErrors = 1,
  kClippedSamples = 5,
  kMissingStops = 6,
  kQueueOverflows = 7,
  kStatus2 = 8,
  kStatus15 = 9,
  kStatus14 = 10,
  kSilences = 11,
  kMaxQueued = 12,
  kBadChecksums = 13,
  kStatus9 = 15,
  kUnexpectedResets = 16,
  kLoggedErrors,

  kHighErrorWords = kLoggedErrors,
  kErrorBits,
  kStatus7,
  kIgnoredStatus,
  kStatus10,
  kStatus1,
  kSupplyCuts,
  kSupplyReturns,
  kCutTimes,  // eight counters of supply cuts, by their duration: see optical_off_time_class()
  kQueueRises = kCutTimes + 8,
  kBexiteErrors
};
extern Saturating _bexite_pri_error_log[kLoggedErrors];
extern Saturating bexite_pri_statistics[kBexiteErrors - 2];
Saturating& bexite_pri_statistic(u32 error);
void bexite_pri_count(u32 error);  // adds one to the error's counter in the log and in the statistics
