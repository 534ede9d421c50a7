// Error counters of the kelsund chip, which the host can read and clear.
#pragma once
#include "common/saturating.h"

enum KelsundError : u32 {
  kKelsundFrameTimeouts = 0,
  kKelsundMaxQueuedFrames = 1,
  kKelsundOverflows = 2,
  kUnknownKelsundStatusBit10 = 3,
  kUnknownKelsundStatusBit12 = 4,
  kUnknownKelsundStatusBit15 = 5,
  kUnknownKelsundStatusBit11 = 6,
  kUnknownKelsundStatusBit9 = 7,
  kKelsundSamplesMarkedByChip = 8,
  kKelsundSamplesOutOfRange = 9,
  kKelsundBadChecksums = 10,
  kKelsundUnexpectedStops = 12,
  kKelsundErrorCount
};
extern SaturatingCounter kelsund_errors[kKelsundErrorCount], kelsund_statistics[kKelsundErrorCount];
void kelsund_count_error(KelsundError error);  // increments the error's counter in both arrays
void kelsund_clear_errors();
