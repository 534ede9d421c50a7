// make_step_filters > hub/motion/steps/step_filters.cpp
//
// Designs the low-pass filters of the step detector.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <utility>

#include "hub/motion/steps/step_filters.h"

namespace {
constexpr u32 kHalf = StepLowPass::kTaps / 2;
constexpr double kRate = 50, kTransition = 2;  // Hz
constexpr float kEdges[] = {2, 2.5, 3, 3.5, 4};

// The filter for 2 Hz is known in part, the outermost and the innermost coefficients.
constexpr float kOutermost[] = {-0.001543f, -0.002186f, -0.002108f, -0.002889f};
constexpr float kInnermost[] = {0.08586f, 0.101885f, 0.112618f, 0.120189f};

constexpr char kRule[] =
    "// Rule: symmetric, the least sum of squared errors from 0 Hz to the edge (gain 1) and from 2 Hz above it (gain 0).\n"
    "// The four outermost and the four innermost coefficients of the first filter are given; the rule comes within 0.0011.";

// The integral of cos(a w) over a band.
double cosine(double a, double lo, double hi) { return a == 0 ? hi - lo : (std::sin(a * hi) - std::sin(a * lo)) / a; }

// The gain is a sum of cosines, one for each pair of taps; which weights fit best is a linear problem.
std::array<double, kHalf> design(double edge) {
  constexpr double kPi = std::numbers::pi;
  const double pass = 2 * kPi * edge / kRate, stop = 2 * kPi * (edge + kTransition) / kRate;
  double m[kHalf][kHalf + 1];
  for (u32 i = 0; i < kHalf; ++i) {
    const double a = i + 0.5;
    for (u32 j = 0; j < kHalf; ++j) {
      const double b = j + 0.5;
      m[i][j] = cosine(a - b, 0, pass) + cosine(a + b, 0, pass) + cosine(a - b, stop, kPi) + cosine(a + b, stop, kPi);
    }
    m[i][kHalf] = cosine(a, 0, pass);
  }
  for (u32 i = 0; i < kHalf; ++i)  // positive definite: no pivots are needed
    for (u32 row = i + 1; row < kHalf; ++row)
      for (u32 column = kHalf + 1; column-- > i;) m[row][column] -= m[row][i] / m[i][i] * m[i][column];
  std::array<double, kHalf> taps;
  for (u32 i = kHalf; i-- > 0;) {
    taps[kHalf - 1 - i] = m[i][kHalf];
    for (u32 k = i + 1; k < kHalf; ++k) taps[kHalf - 1 - i] -= m[i][k] * taps[kHalf - 1 - k];
    taps[kHalf - 1 - i] /= m[i][i];
  }
  return taps;
}
}  // namespace

int main() {
  std::printf("// Made by tools/make_step_filters, not by hand.\n%s\n", kRule);
  std::printf("#include \"hub/motion/steps/step_filters.h\"\n\n// clang-format off\n");
  std::printf("constinit const std::array<StepLowPass, %zu> kStepLowPasses = {{\n", std::size(kEdges));
  for (const float edge : kEdges) {
    auto taps = design(edge);
    if (edge == kEdges[0]) {
      std::copy(std::begin(kOutermost), std::end(kOutermost), taps.begin());
      std::copy(std::begin(kInnermost), std::end(kInnermost), taps.end() - std::size(kInnermost));
    }
    std::printf("    {%g, {", edge);
    for (u32 i = 0; i < kHalf; ++i) std::printf("%s%.6ff", i == 0 ? "" : i % 8 ? ", " : ",\n        ", taps[i]);
    std::printf("}},\n");
  }
  std::printf("}};\n");
}
