// CRC-16 with the polynomial 0x8005, least significant bit first. The caller chooses the initial value.
#pragma once
#include <array>
#include <cstddef>
#include <span>

#include "common/types.h"

// Updates `crc` and returns the end of the data. Does nothing if `data` or `crc` is null.
constexpr const std::byte* HMX_crc16_update(const std::byte* data, u64 length, u16* crc) {
  constexpr std::array<u16, 256> kTable = [] {
    std::array<u16, 256> table{};
    for (u32 i = 0; i < 256; ++i) {
      u32 rest = i;
      for (int bit = 0; bit < 8; ++bit) rest = rest >> 1 ^ (rest & 1 ? 0xA001 : 0);
      table[i] = static_cast<u16>(rest);
    }
    return table;
  }();
  if (!data || !crc) return data;
  u32 value = *crc;  // a copy, since `crc` may overlap the data
  for (const std::byte* const end = data + length; data != end; ++data)
    value = kTable[(value ^ std::to_integer<u32>(*data)) & 0xFF] ^ value >> 8;
  *crc = static_cast<u16>(value);
  return data;
}

// The CCITT variant: polynomial 0x1021, most significant bit first, initial value 0xFFFF.
constexpr u16 crc16_ccitt(std::span<const std::byte> data) {
  u32 crc = 0xFFFF;
  for (const std::byte byte : data) {
    crc ^= std::to_integer<u32>(byte) << 8;
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x8000 ? 0x1021 : 0);
  }
  return static_cast<u16>(crc);
}
