// The record with which the host reads and writes the settings of the pixel compensation.
#pragma once
#include "common/types.h"

struct PCCConfigRecord {
  static constexpr u32 kVersion = 1, kUnityGain = 0x1000;

  u32 version;
  u32 scale;  // only the lower 18 bits are used
  u8 shift, mode, is_weighted, reserved;
  u16 weights[3], offsets[3];
  u16 response[129], reserved2;
  u32 luma[224], last_luma;  // only valid with has_luma
  u8 has_luma, reserved3[3];
  u16 strength[128], last_strength;  // only valid with has_strength
  u8 has_strength, reserved4;
  u16 filter[15];
  u8 is_filtered, reserved5;
  u16 modulation_gain,
      lowest_gain;  // `modulation_gain` is at least 1.0 (kUnityGain); lower values are raised
  u16 gain;
  u8 is_smoothed, reserved6;
};
static_assert(sizeof(PCCConfigRecord) == 1488);
