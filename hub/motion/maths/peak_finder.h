// Finds peaks in the spectra of a movement.
#pragma once
#include "hub/motion/maths/spectra.h"

struct QVRSpectralPeak {
  float frequency = 0;  // in Hz; 0: no peak
  float magnitude = 0;
  float quality = 0;  // how far the peak exceeds its surroundings, up to 1

  constexpr bool operator==(const QVRSpectralPeak&) const = default;
};
using SpectralPeaks = std::array<QVRSpectralPeak, 6>;  // peaks of a spectrum, the highest first
using SpectralPeakSet = std::array<SpectralPeaks, 4>;  // peaks of the three axes and of their sum
constexpr u32 kSumSpectrumIndex = 3;

struct FrequencyBand {
  float lowest = 0.4f, highest = 12;  // in Hz
};

class QVRSpectralPeakFinder : public QVRSpectrumConsumer {
 public:
  bool wantsRate(u32) const override { return true; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  FrequencyBand band;
  SpectralPeakSet peaks100{}, peaks50{}, peaks25{};
  float lowSum50 = 0, highSum50 = 0;  // sums of the amplitudes below and above 3 Hz

  struct Candidate {
    float frequency, value;
  };
  // Finds local maxima, the highest first. A maximum is discarded if the value two bins before it is more than `ratio`
  // times as high, because it is then only a ripple beside a higher peak. If two maxima are closer than `spacing` bins,
  // only one of them is kept.
  static u32 candidatePeaks(std::span<Candidate> out, const Spectrum& s, u32 rateHz, FrequencyBand band,
                            float ratio, float spacing);

  // One flank of a peak.
  struct Flank {
    u32 edge = 0;  // number of bins until the flank flattens, limited to the maximum width
    u32 run = 0;   // number of bins until the spectrum rises again
  };
  static Flank sideExtent(const Spectrum& s, u32 bin, int direction, u32 rateHz);

  // Computes a peak's magnitude and quality. Returns false if the quality is too low. Values below `floor` count as
  // `floor`.
  static bool evaluatePeak(QVRSpectralPeak& out, u32 bin, float value, const Spectrum& s, u32 rateHz,
                           float floor, float min_quality);

  static void findPeaks(SpectralPeaks& list, const Spectrum& s, u32 rateHz, FrequencyBand band, float floor);
  static void clearSet(SpectralPeakSet& set) { set = {}; }

 private:
  void sum_amplitudes_by_band(const Spectrum& sum);
};
