// 8-bit registers of the BAP482's early versions.
#pragma once
#include "common/types.h"

namespace early_bap482 {

enum Register : u32 {
  kDeviceId = 0x00,
  kSample = 0x04,  // the sample begins in this register
  kUnknownSetting19 = 0x19,
  kRate = 0x1B,
  kFilter = 0x1C,
  kMeasurement = 0x1D,
  kInterrupt = 0x67,
};
constexpr u8 kEarlyBap482ChipIds[] = {0x55, 0x57, 0x5D};
constexpr u8 kStartMeasuringValue = 0x1B, kStopMeasuringValue = 0x03, kRunningMask = 0x18;
constexpr u32 kSampleSize = 10;
constexpr u8 kNewSampleBit = 1 << 3;  // this bit in the last byte of a sample is set if the sample is new

}  // namespace early_bap482
