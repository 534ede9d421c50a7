// 16-bit registers of the analog-to-digital converter SN1902036.
#pragma once
#include "common/fields.h"

namespace sn1902036 {

enum Register : u32 { kResult = 0, kConfiguration = 1, kLowThreshold = 2, kHighThreshold = 3 };

union Configuration {
  static constexpr u16 kResetValue = 0x8583;

  u16 word = 0;
  Field<u16, 0, 1> comparator;  // 3: disables the comparator and its pin
  Field<u16, 5, 7> rate;
  Field<u16, 8, 8> single_shot;
  Field<u16, 9, 11> gain;
  Field<u16, 12, 14> input;
};

}  // namespace sn1902036
