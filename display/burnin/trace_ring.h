// What burn-in compensation has done last. Nobody here reads it: it lies in memory for whoever looks into a crash.
#pragma once
#include "common/types.h"

struct BicTrace {
  enum Kind : u32 {
    kImport,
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

void bic_trace(BicTrace::Kind kind, u32 state, u32 a = 0, u32 b = 0, u32 c = 0);  // from anywhere
