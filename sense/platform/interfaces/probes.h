// Probes with which the host can measure the duration of certain operations.
#pragma once
#include "common/types.h"

// The probes 2 to 5 measure how long the optical algorithm of that name processes a frame.
enum PerfProbe : u32 {
  kMervaThreadProbe = 0,
  kMervaFrameProbe = 1,
  kArbiterProbe = 2,
  kVarianceArbiterProbe = 3,
  kTachogramProbe = 4,
  kBandPassProbe = 5,
  kTouchThreadProbe = 6,
  kTouchFrameProbe = 7,
  kDrosselProbe = 8,
  kGainControlProbe = 9,
  kSkinContactProbe = 10,
  kVandrelProbe = 11,
  kOpticalThreadProbe = 12,
  kAccelerometerProbe = 13,
  kPerfProbeCount = 14,  // number of probes
};

void perf_probe_begin(u32 probe);
void perf_probe_end(u32 probe);
bool perf_probe_enable(u32 probe, bool on);

// Writes to the kernel's trace. May be called in interrupt context.
void trace_log_bytes(const u8* bytes, u32 count);

class ProbedScope {
 public:
  explicit ProbedScope(u32 probe) : probe_(probe) { perf_probe_begin(probe); }
  ~ProbedScope() { perf_probe_end(probe_); }
  ProbedScope(const ProbedScope&) = delete;

 private:
  const u32 probe_;
};
