// The Dolph-Chebyshev window for the samples of the optical front ends. All side lobes are 100 dB below the main lobe.
#pragma once
#include <array>
#include <numbers>
#include <utility>

#include "common/constant_maths.h"
#include "common/types.h"

// The window is the inverse Fourier transform of a Chebyshev polynomial.
consteval std::array<u16, 256> chebyshev_window(double largest) {
  constexpr u32 kSize = 256, kOrder = kSize - 1;
  constexpr double kSideLobes = 1e5;
  double cosines[2 * kSize] = {};  // covers a full turn
  for (u32 i = 0; i < 2 * kSize; ++i) cosines[i] = constant::cos(std::numbers::pi * i / kSize);

  // The polynomial's value is kSideLobes at the top of the main lobe and at most 1 in the side lobes.
  const double root =
      constant::pow(kSideLobes + constant::pow(kSideLobes * kSideLobes - 1, 0.5), 1.0 / kOrder);
  const double top = (root + 1 / root) / 2;
  double spectrum[kSize / 2] = {};
  for (u32 k = 0; k < kSize / 2; ++k) {
    const double x = top * cosines[k];
    double before = 1;
    spectrum[k] = x;
    for (u32 order = 1; order < kOrder; ++order)
      before = std::exchange(spectrum[k], 2 * x * spectrum[k] - before);
  }
  double window[kSize / 2] = {};
  for (u32 i = 0; i < kSize / 2; ++i) {
    window[i] = spectrum[0] / 2;
    for (u32 k = 1; k < kSize / 2; ++k)
      window[i] += spectrum[k] * cosines[k * (kOrder - 2 * i) % (2 * kSize)];
  }
  std::array<u16, kSize> words{};
  for (u32 i = 0; i < kSize / 2; ++i) {
    words[i] = static_cast<u16>(window[i] / window[kSize / 2 - 1] * largest + 0.5);
    words[kSize - 1 - i] = words[i];
  }
  return words;
}
