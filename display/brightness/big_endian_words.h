// Reads words of the factory's data, which are big-endian. Missing bytes of the last word are treated as zeros.
#pragma once
#include <bit>
#include <cstring>
#include <span>
#include <vector>

#include "common/types.h"

static_assert(std::endian::native == std::endian::little);

inline std::vector<u32> read_big_endian_words(std::span<const std::byte> bytes) {
  std::vector<u32> words(bytes.size() / 4 + (bytes.size() % 4 != 0));
  if (!bytes.empty()) std::memcpy(words.data(), bytes.data(), bytes.size());
  for (u32& word : words) word = __builtin_bswap32(word);
  return words;
}
