// What the host reads and sets of the microphone, by the numbers of its properties.
#pragma once
#include <array>

#include "common/types.h"

// Of 'pdm0'
enum MicrophoneProperty : u32 {
  kMicrophoneSettings = 200,
  kBetterClock,  // for 'hpai'
  kTurnOnTimes = 206,
  kSettleTimes,
  kSensitivities,
  kCalibrations,
  kBetterFilter,
};

struct [[gnu::packed]] MicrophoneFigures {  // one for each microphone
  u32 count;
  std::array<u32, 5> values;
};

// Of 'dos0', which measures with the first microphone
enum ExposureChainProperty : u32 {
  kFirstTurnOnTime = 400,
  kFirstSettleTime,
  kFirstSensitivity,
  kFirstCalibration,
  kListenerControl,
};
