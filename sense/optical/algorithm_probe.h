// Returns the probe with which the host can measure an algorithm's execution time.
#pragma once
#include "sense/optical/algorithm_id.h"
#include "sense/platform/interfaces/probes.h"

constexpr u32 algorithm_probe(u8 alg_id) {
  switch (alg_id) {
    case 0: return kArbiterProbe;
    case kVarianceArbiter: return kVarianceArbiterProbe;
    case kTachogram: return kTachogramProbe;
    case kBandPass: return kBandPassProbe;
    case kFerraneDetector: return kSkinContactProbe;
    case kVandrelMeasurement: return kVandrelProbe;
    case kDrossel: return kDrosselProbe;
    default: return kPerfProbeCount;
  }
}
