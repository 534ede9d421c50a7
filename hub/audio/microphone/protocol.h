// Properties of the microphone's nodes.
#pragma once
#include <array>

#include "common/types.h"

// Properties of node 'pdm0'
enum MicrophoneProperty : u32 {
  kMicrophoneSettings = 200,
  // Clock that is used while the chain 'hpai' is powered: a four-character code for the source, u32 frequency in Hz.
  // A change takes effect when the chain is powered the next time.
  // Whenever the frequency changes, running recordings lose up to 20 ms. The gap is only visible in the times of the
  // samples, not in their positions.
  kFastClock,
  // PerMicrophoneValues: the times in milliseconds, the sensitivities and calibrations in dB, as floats.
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
