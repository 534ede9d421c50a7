// Properties of the microphone's nodes.
#pragma once
#include <array>

#include "common/types.h"

// Properties of node 'pdm0'
enum MicrophoneProperty : u32 {
  kMicrophoneSettings = 200,
  kFastClock,  // clock that is used while the chain 'hpai' is powered
  kTurnOnTimes = 206,
  kSettleTimes,
  kSensitivities,
  kCalibrations,
  kDecimatorFilterForFastClock,
};

struct [[gnu::packed]] PerMicrophoneValues {  // one value for each microphone
  u32 count;
  std::array<u32, 5> values;
};

// Properties of chain 'dos0', which uses the first microphone.
enum NoiseExposureChainProperty : u32 {
  kExposureMicrophoneTurnOnTime = 400,
  kExposureMicrophoneSettleTime,
  kExposureMicrophoneSensitivity,
  kExposureMicrophoneCalibration,
  kListenerControlMessage,
};
