// Calibration data for the panel's supply voltage VSH, measured in the factory with a new panel. They contain the
// measured value for three pictures at different temperatures and brightnesses.
#pragma once
#include <optional>

#include "common/md5.h"

namespace GXV {

struct VshCalibration {
  static constexpr u32 kVersion = 2, kKey = 'Wusk', kByteCount = 3207;
  static constexpr u32 kTemperatureCount = 3, kBrightnessCount = 11, kPictureCount = 3;

  struct UnalignedU16 {  // a 16-bit number without alignment
    u8 low, high;
    constexpr UnalignedU16(u32 value = 0) : low(value & 0xFF), high(value >> 8 & 0xFF) {}
    constexpr operator u32() const { return low | high << 8; }
  };

  u32 version, key;
  u8 unused0[10];
  u16 length;                                    // size of the data that precede the digest
  UnalignedU16 temperatures[kTemperatureCount];  // in descending order, in degrees (8.8)
  UnalignedU16 brightnesses[kBrightnessCount];   // in descending order, in nits
  u8 unused1[11];
  UnalignedU16 readings[kTemperatureCount][kBrightnessCount][kPictureCount];
  u8 unused2[2178];
  UnalignedU16 scales[kBrightnessCount]
                     [kPictureCount];  // percentages by which the readings are divided, as 8.8 numbers
  u8 unused3[726];
  Md5Digest digest;  // MD5 digest of all preceding data
  u8 unused4;
};
static_assert(sizeof(VshCalibration) == 3244 && offsetof(VshCalibration, readings) == 0x3B &&
              offsetof(VshCalibration, scales) == 0x983 && offsetof(VshCalibration, digest) == 3227);

struct VshOperatingPoint {
  u32 picture;
  float brightness, temperature;  // in nits and degrees
  float level;                    // average level of the picture; 1: completely white
};
std::optional<s32> expected_reading(const VshCalibration& calibration, const VshOperatingPoint& conditions);

}  // namespace GXV
