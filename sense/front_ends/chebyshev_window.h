// The window that the optical front ends weigh their samples with: Dolph and Chebyshev's, whose side lobes all lie 100 dB
// below the main one.
#pragma once
#include <array>
#include <numbers>

#include "common/types.h"

// Its spectrum is a Chebyshev polynomial; the window is what that is made of.
consteval std::array<u16, 256> chebyshev_window(double largest) {
  constexpr u32 kSize = 256;
  constexpr double kOrder = kSize - 1, kSideLobes = 1e5;
  const double widening = __builtin_cosh(__builtin_acosh(kSideLobes) / kOrder);
  double spectrum[kSize / 2] = {};
  for (u32 k = 0; k < kSize / 2; ++k) {
    const double x = widening * __builtin_cos(std::numbers::pi * k / kSize);
    spectrum[k] =
        x > 1 ? __builtin_cosh(kOrder * __builtin_acosh(x)) : __builtin_cos(kOrder * __builtin_acos(x));
  }
  double window[kSize / 2] = {};
  for (u32 i = 0; i < kSize / 2; ++i) {
    window[i] = spectrum[0] / 2;
    for (u32 k = 1; k < kSize / 2; ++k)
      window[i] += spectrum[k] * __builtin_cos(std::numbers::pi * k * (kSize - 1 - 2.0 * i) / kSize);
  }
  std::array<u16, kSize> words{};
  for (u32 i = 0; i < kSize / 2; ++i)
    words[i] = words[kSize - 1 - i] = static_cast<u16>(window[i] / window[kSize / 2 - 1] * largest + 0.5);
  return words;
}
