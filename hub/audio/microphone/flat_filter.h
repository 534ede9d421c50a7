// The decimator's default filter, used until the host sets another filter. Its response is flat up to almost half the
// output rate, and it removes all higher frequencies. The first two stages can be short, because frequencies near half
// of their output rates need not be kept. The last stage has to be the steepest and gets nearly all coefficients.
#pragma once
#include <numbers>
#include <span>

#include "common/constant_maths.h"
#include "hub/audio/drivers/pdm_blocks.h"

namespace flat_filter_design {
constexpr double bessel(double x) {
  double sum = 1, term = 1;
  for (int k = 1; k < 20; ++k) {
    term *= x / (2 * k) * (x / (2 * k));
    sum += term;
  }
  return sum;
}

// Computes a Kaiser-windowed sinc filter. Its pass band is the band that remains after the decimation.
constexpr void make_low_pass(std::span<double> taps, u32 ratio) {
  constexpr double kShape = 4;
  const double count = static_cast<double>(taps.size());
  for (u64 i = 0; i < taps.size(); ++i) {
    const double offset = static_cast<double>(i) - (count - 1) / 2, angle = std::numbers::pi * offset / ratio;
    const double edge = 2 * offset / (count + 1);
    taps[i] = (angle != 0 ? constant::sin(angle) / angle : 1) *
              bessel(kShape * constant::pow(1 - edge * edge, 0.5));
  }
}

constexpr void make_triple_moving_average(std::span<double> taps, u32 ratio) {
  taps[0] = 1;
  for (int times = 0; times < 3; ++times)
    for (u64 i = taps.size(); i-- > 0;)
      for (u64 before = 1; before < ratio && before <= i; ++before) taps[i] += taps[i - before];
}
}  // namespace flat_filter_design

constexpr DecimatorFilter make_flat_response_filter(const std::array<u8, 3>& ratios) {
  constexpr double kOne = 1 << 23;
  constexpr u8 kSecond = 21;
  DecimatorFilter filter{.ratios = ratios, .sample_bits = 16, .burst = 4};
  const u8 first = static_cast<u8>(3 * ratios[0] - 2);
  filter.lengths = {first, kSecond, static_cast<u8>(filter.coefficients.size() - first - kSecond)};
  for (u32 stage = 0; stage < ratios.size(); ++stage) {
    std::array<double, filter.coefficients.size()> all{};
    const std::span taps = std::span(all).first(filter.lengths[stage]);
    if (stage)
      flat_filter_design::make_low_pass(taps, ratios[stage]);
    else
      flat_filter_design::make_triple_moving_average(taps, ratios[stage]);
    double sum = 0;
    for (const double tap : taps) sum += tap;
    for (const double tap : taps)
      filter.coefficients[filter.coefficient_count++] =
          static_cast<s32>(kOne * tap / sum + (tap < 0 ? -0.5 : 0.5));
  }
  return filter;
}
