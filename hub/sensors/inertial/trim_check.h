// Checksum of a chip's factory data: CRC-16 with the polynomial 0x1021, calculated word by word.
#pragma once
#include <span>

#include "common/types.h"

constexpr u16 trim_checksum(std::span<const u16> words) {
  constexpr u32 kPolynomial = 0x1021, kHighest = 0x8000;
  u32 check = 0xFFFF;
  for (const u16 word : words) {
    check ^= word;
    for (int bit = 0; bit < 16; ++bit) check = (check << 1 ^ (check & kHighest ? kPolynomial : 0)) & 0xFFFF;
  }
  return static_cast<u16>(check);
}
