#include "hub/motion/maths/spectrum.h"

#include <gtest/gtest.h>

#include <complex>
#include <numbers>
#include <random>

namespace {
constexpr double kTurn = 2 * std::numbers::pi;

QVRAxisWindows::Window noise(u32 more_samples, float offset = 0) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> values(-1, 1);
  QVRAxisWindows::Window window;
  for (u32 i = 0; i < kSpectrumSampleCount + more_samples; ++i) window.push(offset + values(random));
  return window;
}

double fourier(const QVRAxisWindows::Window& window, u32 bin) {
  std::complex<double> sum;
  for (u32 i = 0; i < kSpectrumSampleCount; ++i)
    sum += std::polar<double>(window.at(i), -kTurn * bin * i / kSpectrumSampleCount);
  return std::abs(sum);
}

TEST(Spectrum, MatchesTheFourierSumOfTheNewestSamples) {
  for (const u32 more : {0u, 1u, 100u}) {
    const auto window = noise(more, 3);
    Spectrum s;
    QVR_spectrum_magnitude(s, window);
    EXPECT_EQ(s[0], 0);
    for (u32 k = 1; k < kSpectrumBinCount; ++k) EXPECT_NEAR(s[k], fourier(window, k) / 16, 1e-5) << k;
  }
}

TEST(Spectrum, ShowsTheFrequencyOfAnOscillation) {
  float swing[kSpectrumSampleCount];
  for (u32 i = 0; i < kSpectrumSampleCount; ++i)
    swing[i] = static_cast<float>(std::cos(kTurn * 10 * i / 256));
  Spectrum s;
  QVR_spectrum_magnitude(s, swing);
  for (u32 k = 0; k < kSpectrumBinCount; ++k) EXPECT_NEAR(s[k], k == 10 ? 8 : 0, 1e-5) << k;
  EXPECT_LT(QVR_spectral_entropy(s), 1e-3);
  s.fill(2);
  EXPECT_FLOAT_EQ(QVR_spectral_entropy(s), std::log(128.f));
}

TEST(Spectrum, IsNormalizedByTheMeanSampleValue) {
  Spectrum one, four, weak;
  const auto& fade = QVR_blackman256();
  QVR_windowed_spectrum(noise(0, 100), fade, one);
  QVR_windowed_spectrum(noise(0, 400), fade, four);
  QVR_windowed_spectrum(noise(0, 0), fade, weak);
  for (const u32 k : {3u, 20u, 90u}) {
    EXPECT_NEAR(one[k] / four[k], 4, 0.02);
    EXPECT_NEAR(weak[k] / one[k], 100, 0.5);
  }
}

TEST(Spectrum, RoundsEachFrequencyUpToTheNextBin) {
  const struct {
    float hz;
    u32 rate, bin;
  } cases[] = {{0.39f, 50, 2},  {4.29f, 50, 22},  {50, 50, 127},
               {0.39f, 100, 1}, {4.29f, 100, 11}, {25, 100, 64}};
  for (const auto [hz, rate, bin] : cases) EXPECT_EQ(QVR_hz_to_bin(hz, rate), bin) << hz;
}
}  // namespace
