// Counters of the heart-rate algorithms, in the format in which hosts of both generations read them.
#pragma once
#include "common/types.h"

struct HeartRateStatistics {
  u8 reserved[98];
  u16 rate_changes;
  // Sum of the samples that the continuous algorithm has missed and those that the band-pass stream has missed.
  u32 missing_samples;
  u32 milliseconds_at_256, milliseconds_at_64;  // duration of the band-pass stream at each rate
};
static_assert(sizeof(HeartRateStatistics) == 112);
extern HeartRateStatistics heart_rate_statistics;

// Diagnostic reports that the host can switch on.
enum HeartRateDiagnostic : u8 {
  kGainStepRecords = 0,
  kGainControlTable,
  kInvalidSampleCountRecords = 4,
  kArbiterEstimates,
  kChannelRecords,
  kSkippedFrameRecords,
  kGainMonitorRecords,  // only exist in the second generation
  kHeartRateDiagnosticCount
};
extern u8 heart_rate_diagnostics[kHeartRateDiagnosticCount];
enum TachogramDiagnostic : u8 { kBeatLog, kTachogramChannelRecords, kTachogramSkippedFrameRecords };
extern u8 tachogram_diagnostics[3];
enum DrosselDiagnostic : u8 { kDrosselChannelRecords, kDrosselSkippedFrameRecords };
extern u8 drossel_diagnostics[2];
