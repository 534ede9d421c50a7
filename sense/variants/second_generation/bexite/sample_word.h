// The samples of the optical front end, as the chip sends them.
#pragma once
#include "common/fields.h"

// The chip's measuring units, which work at the same time.
enum BexiteResource : u32 { kHeartRateResource, kSkinResource };
constexpr u32 kBexiteResourceCount = 2;
constexpr u32 kBexiteSampleCount = 48;         // number of samples in a frame
enum BexiteStatus : u16 { kBexiteReady = 1 };  // set after a reset

union BexiteSampleWord {
  u64 word = 0;
  Field64<0, 31> value;
  Field64<32, 41> offset;
  Field64<42, 49> level;
  Bit64<50> is_clipped;
  Field64<52, 54> errors;
  Bit64<55> has_selector_error;  // too much light; ignore if the LED has no external supply (supply.h)
  Bit64<56> half;
  Bit64<57> is_second;  // the second of the slot's two samples for this half of the photodiodes
  Field64<58, 60> slot;
  Bit64<61> resource;
  Bit64<62> is_configured;  // set in the first sample after the chip's settings have changed
  Bit64<63> is_doubtful;
};
