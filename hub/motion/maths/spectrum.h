// How strongly a signal of 256 samples swings at each frequency.
#pragma once
#include <array>

#include "hub/motion/maths/sample_window.h"

constexpr u32 kSpectrumSamples = QVRAxisWindows::kSamples, kSpectrumBins = 128;
using SpectrumSamples = std::span<const float, kSpectrumSamples>;
using Spectrum = std::array<float, kSpectrumBins>;  // one bin is a 256th of the sample rate

struct Complex {
  float re, im;
};
// Twice what Fourier's sum gives, for the bins from 1 on; the first entry is that of 0 and that of half the sample rate.
void QVR_rfft256(SpectrumSamples x, std::array<Complex, kSpectrumBins>& z);

// Eight times the amplitude; nothing in bin 0. Where in the window the oldest sample lies makes no difference.
void QVR_spectrum_magnitude(Spectrum& out, SpectrumSamples samples);
inline void QVR_spectrum_magnitude(Spectrum& out, const QVRAxisWindows::Window& full) {
  QVR_spectrum_magnitude(out, full.samples().storage());
}

// Of what remains when the mean is taken off and made the unit (unless it is below 1), faded out at both ends.
const std::array<float, kSpectrumSamples>& QVR_blackman256();
void QVR_windowed_spectrum(const QVRAxisWindows::Window& full,
                           const std::array<float, kSpectrumSamples>& fade, Spectrum& out);

float QVR_spectral_entropy(const Spectrum& s);  // 0: one frequency, 4.85: all alike

// Bins from `lo` to `hi`, both included.
constexpr float QVR_band_sum(u32 lo, u32 hi, const Spectrum& s) {
  float sum = 0;
  for (u32 k = lo; k <= hi; ++k) sum += s[k];
  return sum;
}
constexpr float QVR_band_energy3(u32 lo, u32 hi, const Spectrum& a, const Spectrum& b, const Spectrum& c) {
  float sum = 0;
  for (u32 k = lo; k <= hi; ++k) sum += a[k] * a[k] + b[k] * b[k] + c[k] * c[k];
  return sum;
}
constexpr float spectral_bin_width(u32 rateHz) {  // Hz
  return static_cast<float>(rateHz) * 0.25f * (1.f / 64);
}
u32 QVR_hz_to_bin(float hz, u32 rateHz);  // the first one that is not below
