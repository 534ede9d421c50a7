// The numbers of the optical algorithms and modes. The host receives sets of algorithms as bit masks, so a number never
// changes, and a new algorithm gets an unused one below 32.
#pragma once
#include "common/types.h"

enum AlgorithmId : u8 {
  kVarianceArbiter = 1,
  kTachogram = 2,
  kFastGainControl = 3,
  kHeartRateIdleAlgorithm = 4,
  kHeartRateScheduler = 5,
  kBandPass = 6,
  kPimbo = 7,
  kSlowGainControl = 8,
  kFerraneIdleAlgorithm = 9,
  kFerraneDetector = 10,
  kVandrelIdleAlgorithm = 14,
  kQuollaMeasurement = 15,
  kVandrelMeasurement = 16,
  kVandrelScheduler = 17,
  kVandrelPauseAlgorithm = 18,  // between two episodes
  kDrossel = 19,
};

// The modes of all optical clients. The host receives sets of modes as bit masks, too.
enum OpticalModeKey : u8 {
  kHeartRateIdleKey = 0,
  kContinuousKey = 1,
  kFastGainControlKey = 5,
  kTachogramKey = 6,
  kBandPassKey = 7,
  kSlowGainControlKey = 8,
  kFerraneIdleKey = 9,
  kFerraneKey = 10,
  kVandrelIdleKey = 11,
  kQuollaKey = 12,
  kVandrelKey = 13,
  kVandrelEpisodesKey = 14,
  kDrosselKey = 15,
};

// Returns whether a bit mask of algorithms, such as FrameContext::running, contains this one.
constexpr bool has_algorithm(u32 algorithms, u32 id) { return algorithms >> id & 1; }
