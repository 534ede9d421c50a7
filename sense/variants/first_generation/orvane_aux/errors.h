// The error counters of the auxiliary optical front end, as the host reads them.
#pragma once
#include "common/saturating.h"

// Indices in AuxErrors::log and AuxErrors::statistics.
enum AuxError : u32 {
  kAuxSilences = 0,
  kAuxMaxQueued = 1,
  kAuxOverflows = 2,
  kAuxStatus1 = 3,
  kAuxStatus2 = 4,
  kAuxStatus5 = 5,
  kAuxStatus6 = 6,
  kAuxStatus7 = 7,
  kAuxStatus9 = 8,
  kAuxStatus8 = 9,
  kAuxBadChecksums = 10,
  kAuxRestarts = 12,
  kAuxResets = 13,
  kAuxStatus4 = 14,
  kAuxErrors
};

struct AuxErrors {
  Saturating log[kAuxErrors], statistics[kAuxErrors];

  void count(AuxError error) {  // counts the error in the log and in the statistics
    ++log[error];
    ++statistics[error];
  }
};
