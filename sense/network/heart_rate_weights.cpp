#include "sense/network/heart_rate_weights.h"

#include <bit>
#include <iterator>

namespace {
#pragma clang diagnostic ignored "-Wtrigraphs"  // C++20 has none, so "??<" are three digits
#include "sense/network/heart_rate_weights.inc"

// Two characters contain the upper 12 bits of each weight. They are digits with the values 0 to 63: the characters from
// '0' on, without the backslash.
constexpr u32 digit_value(char character) { return static_cast<u32>(character - '0' - (character > '\\')); }

constexpr HeartRateWeights unpack_weights() {
  HeartRateWeights result{};
  const char* digits = kPackedWeights;
  for (half& weight : result.weights) {
    const u32 bits = digit_value(digits[0]) << 6 | digit_value(digits[1]);
    weight = std::bit_cast<half>(static_cast<u16>(bits << 4));
    digits += 2;
  }
  static_assert(std::size(kPackedWeights) == 2 * std::size(result.weights) + 1);
  static_assert(std::size(kParameters) == std::size(result.parameters));
  std::copy(std::begin(kParameters), std::end(kParameters), result.parameters);
  return result;
}
}  // namespace

constinit const HeartRateWeights kHeartRateWeights = unpack_weights();
