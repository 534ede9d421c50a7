#include "hub/audio/exposure/level_meter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

namespace {
// Returns the standard's A-weighting of a frequency in dB.
double weight(double frequency) {
  const double square = frequency * frequency;
  const auto part = [&](double corner) { return square + corner * corner; };
  const double response = 12194.217 * 12194.217 * square * square /
                          (part(20.598997) * std::sqrt(part(107.65265) * part(737.86223)) * part(12194.217));
  return 20 * std::log10(response) + 2.0;
}

TEST(LevelMeter, UsesTheAWeightingCurve) {
  constexpr double kThirdOfOctave = 1.2599;
  for (const AWeighting::Rate rate : {AWeighting::k16kHz, AWeighting::k48kHz})
    for (double frequency = 50; frequency < 4100; frequency *= kThirdOfOctave) {
      const u32 samples = rate == AWeighting::k16kHz ? 16'000 : 48'000;
      LevelMeter meter;
      meter.set_rate(rate);
      std::vector<double> sound(2 * samples);
      for (u32 i = 0; i < sound.size(); ++i)
        sound[i] = std::sqrt(2) * 0.1 * std::sin(2 * std::numbers::pi * frequency * i / samples);
      meter.process(std::span(sound).first(samples), false);
      meter.process(std::span(sound).last(samples));
      EXPECT_NEAR(meter.level(120), 100 + weight(frequency), 0.5) << frequency << " Hz of " << samples;
    }
}

TEST(LevelMeter, SilenceHasLevelZero) {
  LevelMeter meter;
  EXPECT_EQ(meter.level(120), 0);
  double silence = 0;
  meter.process({&silence, 1});
  EXPECT_EQ(meter.level(90), 0);
}
}  // namespace
