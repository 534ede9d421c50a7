// The factory's measurements of a new panel: the reading of its supply voltage for three pictures, depending on
// temperature and brightness
#pragma once
#include <optional>

#include "common/md5.h"

namespace GXV {

struct VshCalibration {
  static constexpr u32 kVersion = 2, kKey = 'Wusk', kLength = 3207;
  static constexpr u32 kTemperatures = 3, kBrightnesses = 11, kPictures = 3;

  struct Figure {  // a 16-bit number that is not aligned
    u8 low, high;
    constexpr Figure(u32 value = 0) : low(value & 0xFF), high(value >> 8 & 0xFF) {}
    constexpr operator u32() const { return low | high << 8; }
  };

  u32 version, key;
  u8 unused0[10];
  u16 length;                          // size up to the digest
  Figure temperatures[kTemperatures];  // in descending order (8.8)
  Figure brightnesses[kBrightnesses];  // in descending order, in nits
  u8 unused1[11];
  Figure readings[kTemperatures][kBrightnesses][kPictures];
  u8 unused2[2178];
  Figure scales[kBrightnesses][kPictures];  // 8.8 numbers
  u8 unused3[726];
  Md5Digest digest;  // digest of all data before it
  u8 unused4;
};
static_assert(sizeof(VshCalibration) == 3244 && offsetof(VshCalibration, readings) == 0x3B &&
              offsetof(VshCalibration, scales) == 0x983 && offsetof(VshCalibration, digest) == 3227);

struct VshConditions {
  u32 picture;
  float brightness, temperature;  // nits and degrees
  float level;                    // average level of the picture; 1: white
};
std::optional<s32> expected_reading(const VshCalibration& calibration, const VshConditions& conditions);

}  // namespace GXV
