// The packet error code of SMBus: an 8-bit CRC with the polynomial x^8 + x^2 + x + 1.
#pragma once
#include <array>

#include "common/types.h"

class Crc8 {
 public:
  constexpr void add(u8 byte) { value_ = kTable[value_ ^ byte]; }
  constexpr u8 value() const { return value_; }

 private:
  static constexpr std::array<u8, 256> kTable = [] {
    std::array<u8, 256> table{};
    for (u32 i = 0; i < 256; ++i) {
      u32 rest = i;
      for (int bit = 0; bit < 8; ++bit) rest = rest << 1 ^ (rest & 0x80 ? 0x107 : 0);
      table[i] = static_cast<u8>(rest);
    }
    return table;
  }();

  u8 value_ = 0;
};
