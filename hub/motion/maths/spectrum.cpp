#include "hub/motion/maths/spectrum.h"

#include <numbers>

#include "common/constant_maths.h"

#pragma GCC diagnostic ignored \
    "-Wframe-larger-than="  // the run loops that compute spectra have a large enough stack

namespace {
constexpr u32 kTransformSize = kSpectrumBinCount;  // the samples are transformed in pairs, as complex numbers

constexpr u32 reverse_bits(u32 value, u32 bits) {
  u32 result = 0;
  for (; bits--; value >>= 1) result = result << 1 | (value & 1);
  return result;
}

// Returns a point on the unit circle. This is evaluated at compile time, so that the source needs no tables and the
// image no trigonometric functions.
constexpr Complex unit_circle_point(double turns) {
  const double angle = 2 * std::numbers::pi * turns;
  return {static_cast<float>(constant::cos(angle)), static_cast<float>(constant::sin(angle))};
}
constexpr auto kGroupTwiddles = [] {
  std::array<Complex, kTransformSize / 2> turns{};
  for (u32 i = 0; i < turns.size(); ++i) turns[i] = unit_circle_point(reverse_bits(i, 6) / 128.0);
  return turns;
}();
constexpr auto kBitReversedIndices = [] {
  std::array<u8, kTransformSize> positions{};
  for (u32 i = 0; i < kTransformSize; ++i) positions[i] = static_cast<u8>(reverse_bits(i, 7));
  return positions;
}();
constexpr auto kSplitTwiddles = [] {
  std::array<Complex, kTransformSize / 2> turns{};
  for (u32 i = 0; i < turns.size(); ++i) turns[i] = unit_circle_point((i + 1) / 256.0);
  return turns;
}();
constexpr auto kBlackmanWindow = [] {
  std::array<float, kSpectrumSampleCount> fade{};
  for (u32 i = 0; i < fade.size(); ++i) {
    const double angle = 2 * std::numbers::pi * i / 256;
    fade[i] = static_cast<float>(0.42 - 0.5 * constant::cos(angle) + 0.08 * constant::cos(2 * angle));
  }
  return fade;
}();

constexpr Complex operator+(Complex a, Complex b) { return {a.re + b.re, a.im + b.im}; }
constexpr Complex operator-(Complex a, Complex b) { return {a.re - b.re, a.im - b.im}; }

// `span` is a constant, so that the compiler can vectorize the loops.
template <u32 span>
void transform_butterfly_groups(std::array<Complex, kTransformSize>& z) {
  for (u32 g = 0; g < kTransformSize / (2 * span); ++g) {
    Complex* const group = &z[2 * span * g];
    const auto [c, s] = kGroupTwiddles[g];
    for (u32 j = 0; j < span; ++j) {
      const Complex a = group[j], b = group[j + span];
      const Complex turned = {c * b.re + s * b.im, c * b.im - s * b.re};
      group[j] = a + turned;
      group[j + span] = a - turned;
    }
  }
  if constexpr (span > 1) transform_butterfly_groups<span / 2>(z);
}

void fourier_transform(std::array<Complex, kTransformSize>& z) {
  for (u32 k = 0; k < kTransformSize / 2; ++k) {
    const Complex a = z[k], b = z[k + kTransformSize / 2];
    z[k] = a + b;
    z[k + kTransformSize / 2] = a - b;
  }
  transform_butterfly_groups<kTransformSize / 4>(z);
  for (u32 i = 0; i < kTransformSize; ++i)
    if (const u32 r = kBitReversedIndices[i]; r > i) std::swap(z[i], z[r]);
}
}  // namespace

void QVR_rfft256(SpectrumSamples x, std::array<Complex, kSpectrumBinCount>& z) {
  for (u32 i = 0; i < kTransformSize; ++i) z[i] = {x[2 * i], x[2 * i + 1]};
  fourier_transform(z);

  const auto [re, im] = z[0];
  z[0] = {2 * re + 2 * im, 2 * re - 2 * im};
  for (u32 k = 1; k <= kTransformSize / 2; ++k) {
    const Complex a = z[kTransformSize - k], b = z[k], sum = a + b, difference = a - b;
    const auto [c, s] = kSplitTwiddles[k - 1];
    const float p = c * sum.im + s * difference.re, q = c * difference.re - s * sum.im;
    z[kTransformSize - k] = {sum.re - p, q + difference.im};
    z[k] = {sum.re + p, q - difference.im};
  }
}

void QVR_spectrum_magnitude(Spectrum& out, SpectrumSamples samples) {
  std::array<Complex, kSpectrumBinCount> z;
  QVR_rfft256(samples, z);
  out[0] = 0;
  for (u32 k = 1; k < kSpectrumBinCount; ++k) out[k] = std::sqrt(z[k].re * z[k].re + z[k].im * z[k].im) / 32;
}

const std::array<float, kSpectrumSampleCount>& QVR_blackman256() { return kBlackmanWindow; }

void QVR_windowed_spectrum(const QVRAxisWindows::Window& full,
                           const std::array<float, kSpectrumSampleCount>& fade, Spectrum& out) {
  constexpr float kLowGains[] = {0.030861f, 0.062986f, 0.319637f, 0.648402f, 0.909662f};
  const SpectrumSamples samples = full.samples().storage();
  const float mean = full.mean();
  const bool is_relative = std::fabs(mean) >= 1;
  float faded[kSpectrumSampleCount];
  for (u32 i = 0; i < kSpectrumSampleCount; ++i)
    faded[i] = fade[i] * (is_relative ? (samples[i] - mean) / mean : samples[i]);
  QVR_spectrum_magnitude(out, faded);
  for (u32 k = 0; k < std::size(kLowGains); ++k) out[k] *= kLowGains[k];
}

float QVR_spectral_entropy(const Spectrum& s) {
  const float sum = QVR_band_sum(0, kSpectrumBinCount - 1, s);
  float entropy = 0;
  for (const float value : s)
    if (value != 0) entropy -= value / sum * std::log(value / sum);
  return entropy;
}

u32 QVR_hz_to_bin(float hz, u32 rateHz) {
  return static_cast<u32>(std::ceil(std::fmin(hz / spectral_bin_width(rateHz), 127.f)));
}
