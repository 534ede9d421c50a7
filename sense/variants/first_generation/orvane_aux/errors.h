// The error counters of the auxiliary optical front end, as the host reads them.
#pragma once
#include "common/saturating.h"

// Indices in AuxErrors::log and AuxErrors::statistics.
enum AuxErrorCounter : u32 {
  kAuxFrameTimeouts = 0,
  kAuxMaxQueuedFrames = 1,
  kAuxQueueOverflows = 2,
  kUnknownAuxStatusBit1 = 3,
  kUnknownAuxStatusBit2 = 4,
  kUnknownAuxStatusBit5 = 5,
  kUnknownAuxStatusBit6 = 6,
  kUnknownAuxStatusBit7 = 7,
  kUnknownAuxStatusBit9 = 8,
  kUnknownAuxStatusBit8 = 9,
  kAuxBadChecksums = 10,
  kAuxRestarts = 12,
  kAuxResets = 13,
  kUnknownAuxStatusBit4 = 14,
  kAuxErrorCount
};

struct AuxErrors {
  SaturatingCounter log[kAuxErrorCount], statistics[kAuxErrorCount];

  void count(AuxErrorCounter error) {  // counts the error in the log and in the statistics
    ++log[error];
    ++statistics[error];
  }
};
