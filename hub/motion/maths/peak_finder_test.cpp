#include "hub/motion/maths/peak_finder.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
constexpr float kBin = 50.f / 256;

struct Hill {
  u32 bin;
  float height, slope;  // the decrease for each bin on both sides
};
Spectrum landscape(std::initializer_list<Hill> hills) {
  Spectrum s{};
  for (const auto [bin, height, slope] : hills)
    for (u32 k = 0; k < s.size(); ++k)
      s[k] = std::max(s[k], height - slope * std::fabs(static_cast<float>(k) - static_cast<float>(bin)));
  return s;
}

SpectralPeaks find(const Spectrum& s, u32 rateHz, FrequencyBand band) {
  SpectralPeaks peaks;
  QVRSpectralPeakFinder::findPeaks(peaks, s, rateHz, band, 0.12f);
  return peaks;
}

TEST(SpectralPeaks, QualityComparesThePeakWithItsSurroundings) {
  const auto peaks = find(landscape({{10, 4, 1}}), 50, {});
  EXPECT_EQ(peaks[0], (QVRSpectralPeak{10 * kBin, 4, 0.75f}));
  EXPECT_EQ(peaks[1], QVRSpectralPeak());
}

TEST(SpectralPeaks, AreTheHighestInTheBand) {
  const Spectrum s = landscape({{8, 2, 1}, {20, 5, 2}, {40, 3, 1}, {61, 9, 3}, {100, 8, 4}});
  const auto frequencies = [&](FrequencyBand band) {
    std::vector<float> bins;
    for (const auto& peak : find(s, 50, band))
      if (peak.frequency) bins.push_back(peak.frequency / kBin);
    return bins;
  };
  EXPECT_EQ(frequencies({}), (std::vector<float>{20, 40, 8})) << "61 is the band's end";
  EXPECT_EQ(frequencies({0.4f, 3}), (std::vector<float>{8}));
}

TEST(SpectralPeaks, PreferTheLowerFrequencyOfTwoSimilarlyHighPeaks) {
  const struct {
    float second;
    u32 bin;
  } cases[] = {{4.2f, 10}, {4.6f, 12}};
  for (const auto [second, bin] : cases) {
    Spectrum s = landscape({{10, 4, 1}, {12, second, 1}});
    s[11] = 1;
    EXPECT_EQ(find(s, 50, {})[0].frequency, static_cast<float>(bin) * kBin) << second;
  }
}

TEST(SpectralPeaks, AreFoundUpToTheEndOfTheSpectrum) {
  for (u32 bin = 2; bin < kSpectrumBinCount - 2; ++bin)
    EXPECT_EQ(find(landscape({{bin, 4, 4}}), 25, {0, 100})[0].magnitude, 4) << bin;
  EXPECT_EQ(find({}, 100, {})[0], QVRSpectralPeak());
}
}  // namespace
