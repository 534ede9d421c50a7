// What the heart-rate device is to do: the host chooses by a key, and the optical core switches to it when it can.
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

constexpr u8 kContinuousMode = 1, kNoPendingMode = 14;
struct HeartRateMode {
  u8 key = 0, pending = kNoPendingMode;
};
extern HeartRateMode heart_rate_mode;
