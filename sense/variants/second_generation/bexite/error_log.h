// The error counters of the optical front end. The host reads the first kLoggedErrorCount counters as a log. The
// statistics for the host also contain all counters, except the unused ones 4 and 14.
#pragma once
#include "common/saturating.h"

enum BexiteErrorCounter : u32 {
  // Too much light from an LED that uses the external supply (supply.h). The chip reports this as a selector error.
  kExternalSupplySaturations = 0,
  // The first of three counters, for the three kinds of error that the chip reports in a sample.
  kSampleErrors = 1,
  kClippedSamples = 5,
  kUnconfirmedStops = 6,
  kQueueOverflows = 7,
  kUnknownStatusBit2 = 8,
  kUnknownStatusBit15 = 9,
  kUnknownStatusBit14 = 10,
  kFrameTimeouts = 11,
  kMaxQueuedFrames = 12,
  // Also counts attempts of the host to read the chip's registers before it has started the device. The first attempt
  // switches the chip on.
  kBadChecksums = 13,
  kUnknownStatusBit9 = 15,
  kUnexpectedResets = 16,
  kLoggedErrorCount,

  kErrorWordsWithHighBits = kLoggedErrorCount,
  kErrorWordsWithLowBits,
  kUnknownStatusBit7,
  kIgnoredStatusErrors,
  kUnknownStatusBit10,
  kUnknownStatusBit1,
  kSupplyCuts,
  kSupplyRestorations,
  kSupplyCutDurationCounters,  // eight counters of supply cuts, by their duration: see optical_off_time_bucket()
  kQueueGrowth = kSupplyCutDurationCounters + 8,
  kBexiteErrorCount
};
extern SaturatingCounter _bexite_pri_error_log[kLoggedErrorCount];
extern SaturatingCounter bexite_pri_statistics[kBexiteErrorCount - 2];
SaturatingCounter& bexite_error_statistic(u32 error);
void bexite_count_error(u32 error);  // adds one to the error's counter in the log and in the statistics
