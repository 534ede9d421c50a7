// Properties and commands of the analog-to-digital converter's services. The host can use "batt-adc", which measures
// the battery's current, and "disp-adc", which measures the display's current. Each of their reports contains an
// HMX_adc_sample (samples.h). Only the internal services "adc", "batt-channel" and "disp-channel" also have the
// properties of every sensor.
//
// A compass TLD3170 needs the battery's current, too. "batt-adc" then also sends reports to a host that has not
// requested any, until the host sends kAdcStop.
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
  // Commands of "disp-adc". It measures 860 times a second, and each sample wakes the core. So the host should end a
  // measurement as soon as possible. Meanwhile, the battery's current is not measured, and a compass TLD3170 is
  // corrected for the last known current.
  kAdcStartSampling = 32,
  // Returns the number of frames (u32), and for each frame its start in microseconds (u64) and the average of its
  // samples (s16). An answer in a packet only contains the first 22 frames; for more, the host sends CommandBuffers.
  kAdcStopSampling = 33,
  kAdcEnableClient = 34,
  kAdcDisableClient = 35,
  // Commands of "batt-adc"
  kAdcStart = 34,  // u32 interval in microseconds
  kAdcStop = 35,
  // Command of "adc"
  kAdcReschedule = 36,
};
