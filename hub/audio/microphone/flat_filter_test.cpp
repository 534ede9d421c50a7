#include "hub/audio/microphone/flat_filter.h"

#include <gtest/gtest.h>

#include <complex>

namespace {
// Returns the response in dB; `clock` is the microphone's clock in hertz.
double response(const DecimatorFilter& filter, double clock, double frequency) {
  std::complex<double> gain = 1;
  const s32* taps = filter.coefficients.data();
  for (u32 stage = 0; stage < 3; ++stage) {
    std::complex<double> sum = 0;
    for (u32 i = 0; i < filter.lengths[stage]; ++i)
      sum += taps[i] / 8'388'608.0 * std::polar(1.0, -2 * std::numbers::pi * frequency * i / clock);
    gain *= sum;
    taps += filter.lengths[stage];
    clock /= filter.ratios[stage];
  }
  return 20 * std::log10(std::abs(gain));
}

TEST(FlatFilter, IsFlatUpToSevenKilohertz) {
  const struct {
    std::array<u8, 3> ratios;
    double clock;
  } kCases[] = {{{5, 4, 3}, 960'000}, {{10, 5, 3}, 2'400'000}};
  for (const auto& [ratios, clock] : kCases) {
    const DecimatorFilter filter = make_flat_response_filter(ratios);
    EXPECT_EQ(filter.coefficient_count, 121u);
    EXPECT_EQ(clock / filter.ratio(), 16'000);
    for (double frequency = 0; frequency <= 7000; frequency += 100)
      EXPECT_NEAR(response(filter, clock, frequency), 0, 0.2) << frequency;
    for (double frequency = 9000; frequency < clock / 2; frequency += 250)
      EXPECT_LT(response(filter, clock, frequency), -40) << frequency;
  }
}
}  // namespace
