// The error counters of the auxiliary optical front end, as the host reads them.
#pragma once
#include "common/saturating.h"

// Indices in AuxErrors::log and AuxErrors::statistics.
enum AuxErrorCounter : u32 {
  kAuxFrameTimeouts = 0,
  kAuxMaxQueuedFrames = 1,
  kAuxQueueOverflows = 2,
  kAuxStatusBit1 = 3,
  kAuxStatusBit2 = 4,
  kAuxStatusBit5 = 5,
  kAuxStatusBit6 = 6,
  kAuxStatusBit7 = 7,
  kAuxStatusBit9 = 8,
  kAuxStatusBit8 = 9,
  kAuxBadChecksums = 10,
  kAuxRestarts = 12,
  kAuxResets = 13,
  kAuxStatusBit4 = 14,
  kAuxErrorCount
};

struct AuxErrors {
  SaturatingCounter log[kAuxErrorCount], statistics[kAuxErrorCount];

  void count(AuxErrorCounter error) {  // counts the error in the log and in the statistics
    ++log[error];
    ++statistics[error];
  }
};
