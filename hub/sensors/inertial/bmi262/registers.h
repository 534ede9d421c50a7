// 8-bit registers of the BMI262 and the BMI282.
#pragma once
#include "common/fields.h"

namespace bmi262 {

enum Register : u32 {
  kManufacturer = 0x00,
  kDeviceId = 0x01,
  kRevision = 0x02,
  kUnknownSetting11 = 0x11,
  kUnknownSetting14 = 0x14,
  kDataInterrupt = 0x15,
  kWatermark = 0x16,
  kPower = 0x17,
  kAccelerometerFilter = 0x18,
  kAccelerometerRange = 0x19,
  kGyroscopeFilter = 0x1A,
  kGyroscopeRange = 0x1B,
  kDecimation = 0x1C,
  kFifo = 0x2D,
};
constexpr u8 kManufacturerId = 0xE4, kBmi262ChipId = 8, kBmi282ChipId = 12;

// Revisions in which the codes of the accelerometer's ranges do not have their usual meaning.
enum Revision : u8 {
  kWideRangesInRevision16 = 16,
  kDoubledRangesInRevision33 = 33,
  kDoubledRangesInRevision49 = 49
};

// If both RawFifoEntry::header and RawFifoEntry::mark have this value, the entry is only padding. If only the mark has
// it, the entry is counted as invalid.
constexpr u8 kPaddingMarker = 0x7F;

}  // namespace bmi262
