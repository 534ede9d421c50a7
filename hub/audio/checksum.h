// Checksum of samples and firmware, as the host computes it.
#pragma once
#include "common/reader.h"

inline u32 word_checksum(std::span<const std::byte> data) {
  u32 sum = 0;
  for (Reader words(data); words.remaining() >= sizeof sum;) sum ^= words.read<u32>();
  return sum;
}
