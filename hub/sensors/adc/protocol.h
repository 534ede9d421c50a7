// Properties and commands of the analog-to-digital converter's services, in addition to those of every sensor.
#pragma once
#include "common/types.h"

enum AdcProperty : u32 {
  kAdcMaxCounts = 209,               // u32
  kAdcCurrentSenseParameters = 210,  // three floats: see compass/tld3170.h
  kAdcMaxFullScale = 211,            // u64 in millivolts
  kAdcMaxLsbMicrovolts = 212,        // float, microvolts per count at the largest full scale
  kAdcPriority = 213,                // u32; the requested channel with the lowest priority value is measured
};

enum AdcCommand : u32 {
  // Commands of "disp-adc"
  kAdcStartSampling = 32,
  kAdcStopSampling = 33,  // returns DisplaySamples
  kAdcEnableClient = 34,
  kAdcDisableClient = 35,
  // Commands of "batt-adc"
  kAdcStart = 34,  // u32 interval
  kAdcStop = 35,
  // Command of "adc"
  kAdcReschedule = 36,
};
