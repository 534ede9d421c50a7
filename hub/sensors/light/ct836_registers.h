// 8-bit registers of the light sensor CT836.
#pragma once
#include "common/types.h"

namespace ct836 {

enum Register : u32 {
  kControl = 0x02,
  kUnknownSetting4 = 0x04,
  kUnknownSetting5 = 0x05,
  kMeasurementPeriod = 0x06,  // 256 minus the duration of a measurement in units of 2.78 ms
  kGain = 0x07,
  kMode = 0x08,
  kReadBeforeDeviceId = 0x11,  // has to be read before kDeviceId
  kDeviceId = 0x12,
  kSample = 0x17,  // a status byte, then the two light channels with 16 bits each
};
constexpr u8 kCt836ChipId = 0x34, kChipIdMask = 0xBF;
constexpr u8 kMeasuringBit = 0x01, kStartMeasuringBits = 0x0D;  // bits of kControl
// Bits of kGain. In bright light, the chip switches to its lowest gain itself; writing kRestoreSelectedGainBit makes it
// use the selected gain again.
constexpr u8 kGainMask = 0x03, kGainBits = 0xDC, kRestoreSelectedGainBit = 0x20;
constexpr u8 kContinuousModeValue = 'E', kOneShotModeValue = 'M', kOneShotBit = 0x08;
constexpr u8 kMeasureOnceCommand = 0xC3;  // a command, not a register
constexpr u32 kSampleSize = 5;

}  // namespace ct836
