// What stands out in a spectrum.
#pragma once
#include "hub/motion/maths/spectrum.h"

struct QVRSpectralPeak {
  float frequency = 0;  // Hz; 0: there is none
  float magnitude = 0;
  float quality = 0;  // how much of it stands above its surroundings, up to 1

  constexpr bool operator==(const QVRSpectralPeak&) const = default;
};
using SpectralPeaks = std::array<QVRSpectralPeak, 6>;  // the highest first

// What an axis's spectrum says about a movement, and what the three say together.
struct SpectralPeakSet {
  SpectralPeaks x, y, z, sum;

  const SpectralPeaks& list(u32 axis) const { return axis == 0 ? x : axis == 1 ? y : axis == 2 ? z : sum; }
};

struct FrequencyBand {
  float lowest = 0.4f, highest = 12;  // Hz
};

namespace spectral_peaks {
struct Candidate {
  float frequency, value;
};
// Local maxima, the highest first. One that rises less than `ratio` times from its neighbour but one is none; of two
// that are closer than `spacing` bins only one remains.
u32 candidates(std::span<Candidate> out, const Spectrum& s, u32 rateHz, FrequencyBand band, float ratio,
               float spacing);

// How far the descent from a peak goes on to one side, in bins.
struct Side {
  u32 edge = 0;  // until it flattens, or as far as a peak may reach
  u32 run = 0;   // until it rises again
};
Side side(const Spectrum& s, u32 bin, int direction, u32 rateHz);

// Fills in magnitude and quality, if it is good enough. What lies below `floor` counts as much as the floor.
bool evaluate(QVRSpectralPeak& out, u32 bin, float value, const Spectrum& s, u32 rateHz, float floor,
              float least_quality);

SpectralPeaks find(const Spectrum& s, u32 rateHz, FrequencyBand band, float floor);
}  // namespace spectral_peaks
