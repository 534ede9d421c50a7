// A record of the latest steps of the burn-in compensation. The firmware does not read it; it can be found in memory
// after a crash.
#pragma once
#include "common/types.h"

struct BicTrace {
  enum Kind : u32 {
    kHistoryImportStart,
    kState,
    kImportRequest,
    kUpdateRequest,
    kReadRequest,
    kUpload,
    kCompletion,
    kExportRequest,
    kSbimRequest,
    kSbimDone,
    kBimRequest,
    kTbimRequest,
    kTransferEnd,
  };

  u64 time;
  u32 kind, state;
  u32 values[4];
};

// May be called from any context.
void bic_trace(BicTrace::Kind kind, u32 state, u32 a = 0, u32 b = 0, u32 c = 0);
