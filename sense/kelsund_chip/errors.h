// What has gone wrong with the kelsund chip, as the host reads and clears it.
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
void kelsund_count(KelsundError error);  // in both
void kelsund_clear_errors();
