// Error counters of the kelsund chip, which the host can read and clear.
#pragma once
#include "common/saturating.h"

enum KelsundError : u32 {
  kKelsundSilences = 0,
  kKelsundMostQueued = 1,
  kKelsundOverflows = 2,
  kKelsundStatus10 = 3,
  kKelsundStatus12 = 4,
  kKelsundStatus15 = 5,
  kKelsundStatus11 = 6,
  kKelsundStatus9 = 7,
  kKelsundMarkedSamples = 8,
  kKelsundOutOfRange = 9,
  kKelsundBadChecksums = 10,
  kKelsundStops = 12,
  kKelsundErrors
};
extern Saturating kelsund_errors[kKelsundErrors], kelsund_statistics[kKelsundErrors];
void kelsund_count(KelsundError error);  // increments the error's counter in both arrays
void kelsund_clear_errors();
