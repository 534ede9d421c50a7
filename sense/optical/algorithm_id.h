// The numbers of the optical algorithms. The host receives sets of algorithms as bit masks, so a number never changes,
// and a new algorithm gets an unused one below 32.
#pragma once
#include "common/types.h"

enum AlgorithmId : u8 {
  kVarianceArbiter = 1,
  kTachogram = 2,
  kFastGainControl = 3,
  kIdleHeartRate = 4,
  kHeartRateScheduler = 5,
  kBandPass = 6,
  kPimbo = 7,
  kSlowGainControl = 8,
  kIdleFerrane = 9,
  kFerraneDetector = 10,
  kIdleVandrel = 14,
  kQuollaMeasurement = 15,
  kVandrelMeasurement = 16,
  kVandrelScheduler = 17,
  kVandrelPause = 18,  // between two episodes
  kDrossel = 19,
};

// Returns whether a bit mask of algorithms, such as FrameContext::running, contains this one.
constexpr bool has_algorithm(u32 algorithms, u32 id) { return algorithms >> id & 1; }
