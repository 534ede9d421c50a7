// Signed numbers that front ends pack into parts of a word.
#pragma once
#include "common/types.h"

// Returns the lowest `bits` bits of a word as a signed number.
template <u32 bits>
constexpr s32 signed_value(u64 word) {
  constexpr u32 kUnused = 32 - bits;
  return static_cast<s32>(static_cast<u32>(word) << kUnused) >> kUnused;
}
