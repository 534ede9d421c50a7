// Returns the probe with which the host can measure an algorithm's execution time.
#pragma once
#include "sense/platform/interfaces/probes.h"

constexpr u32 algorithm_probe(u8 alg_id) {
  switch (alg_id) {
    case 0: return kArbiterProbe;
    case 1: return kVarianceProbe;
    case 2: return kTachogramProbe;
    case 6: return kBandPassProbe;
    case 10: return kSkinContactProbe;
    case 16: return kVandrelProbe;
    case 19: return kDrosselProbe;
    default: return kPerfProbes;
  }
}
