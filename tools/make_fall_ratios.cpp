// make_fall_ratios > hub/motion/fall/ratios.cpp
//
// Computes how much likelier a fall is than another impact, for each strength of an impact.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <span>

#include "hub/motion/fall/ratios.h"

namespace {
constexpr char kRule[] =
    "// Rule: strengths of other impacts fall off exponentially, those of falls follow a gamma distribution; "
    "so the ratio is\n"
    "// c b^p e^(g b). The first four ratios of an axis are known, and give c, p and g. For the jerk p is "
    "the same, and the\n"
    "// ratio is 1 at 12,000 g a second. The stop on the ground has a known first and twelfth ratio, between and "
    "behind which\n"
    "// each is the same part of the one before; those of the unrest are all known.";

constexpr float kPeaks[] = {0, 0.0064f, 0.0185f, 0.0355f};
constexpr float kUnrest[] = {0.0294f, 1.0931f, 10.1129f, 37.704f};  // and so on
constexpr float kFirstStops[kFallKinds] = {7.4074f, 7.4074f, 13.2116f}, kTwelfthStop = 0.7854f;
constexpr u32 kEqualStops = 4;
constexpr double kEvenJerk = 12'000, kFirstJerk = 2'000, kJerkStep = 500;

double power_of_peaks() {
  const double from1to2 = std::log(kPeaks[2] / kPeaks[1]), from2to3 = std::log(kPeaks[3] / kPeaks[2]);
  return (from1to2 - from2to3) / (2 * std::log(2) - std::log(3));
}

double peak(u32 bin) {
  if (bin < std::size(kPeaks)) return kPeaks[bin];
  const double power = power_of_peaks(), growth = std::log(kPeaks[2] / kPeaks[1]) - power * std::log(2);
  return kPeaks[1] * std::pow(bin, power) * std::exp(growth * (bin - 1));
}
double jerk(u32 bin) { return std::pow((kFirstJerk + kJerkStep * bin) / kEvenJerk, power_of_peaks()); }
double stop(u32 bin, double first) {
  const double part = std::pow(kTwelfthStop / first, 1.0 / (11 - (kEqualStops - 1)));
  return bin < kEqualStops ? first : first * std::pow(part, bin - (kEqualStops - 1));
}
double unrest(u32 bin) { return kUnrest[std::min<u32>(bin, std::size(kUnrest) - 1)]; }

template <typename Ratio>
void print(u32 count, Ratio ratio) {
  std::printf("{");
  for (u32 bin = 0; bin < count; ++bin) std::printf("%s%.4ff", !bin ? "" : bin % 12 ? ", " : ",\n     ", ratio(bin));
  std::printf("}");
}
}  // namespace

int main() {
  std::printf("// Made by tools/make_fall_ratios, not by hand.\n%s\n", kRule);
  std::printf("#include \"hub/motion/fall/ratios.h\"\n\n// clang-format off\n");
  std::printf("constinit const FallRatios kFallRatios = {\n    .peak = ");
  print(kFallRatios.peak.size(), peak);
  std::printf(",\n    .peak_jerk = ");
  print(kFallRatios.peak_jerk.size(), jerk);
  std::printf(",\n    .stop = {");
  for (const float first : kFirstStops) {
    std::printf("\n     ");
    print(kFallRatios.stop[0].size(), [&](u32 bin) { return stop(bin, first); });
    std::printf(",");
  }
  std::printf("},\n    .unrest = ");
  print(kFallRatios.unrest.size(), unrest);
  std::printf(",\n};\n");
}
