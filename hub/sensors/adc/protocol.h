// What the services of the analog-to-digital converter answer and understand, besides what sensors do.
#pragma once
#include "common/types.h"

enum AdcProperty : u32 {
  kAdcMostCounts = 209,        // u32
  kAdcSenseParameters = 210,   // three floats: see compass/tld3170.h
  kAdcLargestFullScale = 211,  // u64 millivolts
  kAdcLargestStep = 212,       // float, microvolts of a count at that
  kAdcPriority = 213,          // u32 of a channel; lower numbers win
};

enum AdcCommand : u32 {
  // Of "disp-adc".
  kAdcStartSampling = 32,
  kAdcStopSampling = 33,  // answers DisplaySamples
  kAdcEnableClient = 34,
  kAdcDisableClient = 35,
  // Of "batt-adc".
  kAdcStart = 34,  // u32 interval
  kAdcStop = 35,
  // Of "adc".
  kAdcReschedule = 36,
};
