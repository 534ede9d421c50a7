// The heart-rate algorithms with their numbers in the table of optical algorithms, and the mode that the host has
// selected.
#pragma once
#include "common/types.h"

enum HeartRateAlgorithm : u8 {
  kVarianceArbiter = 1,
  kTachogram = 2,
  kSlowLightOnly = 3,
  kIdleHeartRate = 4,
  kHeartRateScheduler = 5,
  kBandPass = 6,
  kFastLightOnly = 8,
  kDrossel = 19,
};

constexpr u8 kContinuousMode = 1;
u8 heart_rate_mode();  // returns the mode that the host has selected
