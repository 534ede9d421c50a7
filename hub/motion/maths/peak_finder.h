// What stands out in the spectra of a movement.
#pragma once
#include "hub/motion/maths/spectra.h"

struct QVRSpectralPeak {
  float frequency = 0;  // Hz; 0: there is none
  float magnitude = 0;
  float quality = 0;  // how much of it stands above its surroundings, up to 1

  constexpr bool operator==(const QVRSpectralPeak&) const = default;
};
using SpectralPeaks = std::array<QVRSpectralPeak, 6>;  // the highest first
using SpectralPeakSet = std::array<SpectralPeaks, 4>;  // those of the three axes, and what they say together
constexpr u32 kSum = 3;

struct FrequencyBand {
  float lowest = 0.4f, highest = 12;  // Hz
};

class QVRSpectralPeakFinder : public QVRSpectrumConsumer {
 public:
  bool wantsRate(u32) const override { return true; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  FrequencyBand band;
  SpectralPeakSet peaks100{}, peaks50{}, peaks25{};
  float lowSum50 = 0, highSum50 = 0;  // amplitudes below and above 3 Hz

  struct Candidate {
    float frequency, value;
  };
  // Local maxima, the highest first. One that its neighbour but one exceeds more than `ratio` times is none; of two that
  // are closer than `spacing` bins only one remains.
  static u32 candidatePeaks(std::span<Candidate> out, const Spectrum& s, u32 rateHz, FrequencyBand band,
                            float ratio, float spacing);

  // How far the descent from a peak goes on to one side, in bins.
  struct Side {
    u32 edge = 0;  // until it flattens, or as far as a peak may reach
    u32 run = 0;   // until it rises again
  };
  static Side sideExtent(const Spectrum& s, u32 bin, int direction, u32 rateHz);

  // Fills in magnitude and quality, if it is good enough. What lies below `floor` counts as much as the floor.
  static bool evaluatePeak(QVRSpectralPeak& out, u32 bin, float value, const Spectrum& s, u32 rateHz,
                           float floor, float least_quality);

  static void findPeaks(SpectralPeaks& list, const Spectrum& s, u32 rateHz, FrequencyBand band, float floor);
  static void clearSet(SpectralPeakSet& set) { set = {}; }

 private:
  void sum_amplitudes(const Spectrum& sum);
};
