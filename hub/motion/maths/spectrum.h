// Spectra of signals with 256 samples.
#pragma once
#include <array>

#include "hub/motion/maths/sample_window.h"

constexpr u32 kSpectrumSampleCount = QVRAxisWindows::kSampleCount, kSpectrumBinCount = 128;
using SpectrumSamples = std::span<const float, kSpectrumSampleCount>;
using Spectrum = std::array<float, kSpectrumBinCount>;  // the width of a bin is a 256th of the sample rate

struct Complex {
  float re, im;
};
// Computes the discrete Fourier transform, multiplied by two, for the bins from 1 on. The first entry contains the
// values at frequency 0 and at half the sample rate.
void QVR_rfft256(SpectrumSamples x, std::array<Complex, kSpectrumBinCount>& z);

// Computes the amplitude of each bin, multiplied by eight; bin 0 is 0. The samples may start anywhere in the ring,
// because this does not change the magnitudes.
void QVR_spectrum_magnitude(Spectrum& out, SpectrumSamples samples);
inline void QVR_spectrum_magnitude(Spectrum& out, const QVRAxisWindows::Window& full) {
  QVR_spectrum_magnitude(out, full.samples().storage());
}

const std::array<float, kSpectrumSampleCount>& QVR_blackman256();
// Multiplies the samples by the window function `fade`, then computes their spectrum with reduced amplitudes in the
// lowest bins. If the mean of the samples is at least 1 or at most -1, each sample is first replaced by its relative
// deviation from the mean.
void QVR_windowed_spectrum(const QVRAxisWindows::Window& full,
                           const std::array<float, kSpectrumSampleCount>& fade, Spectrum& out);

float QVR_spectral_entropy(const Spectrum& s);  // 0: a single frequency, 4.85: all bins are equal

// Returns the sum of the bins from `lo` to `hi`, both inclusive.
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
constexpr float spectral_bin_width(u32 rateHz) {  // in Hz
  return static_cast<float>(rateHz) * 0.25f * (1.f / 64);
}
u32 QVR_hz_to_bin(float hz, u32 rateHz);  // returns the first bin that is not below `hz`
