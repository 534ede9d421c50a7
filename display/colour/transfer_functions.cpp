#include "display/colour/transfer_functions.h"

#include <algorithm>
#include <cmath>

#include "display/colour/exponent_table.h"

namespace {
// Constant of the sRGB curve (IEC 61966-2-1)
constexpr double kSrgbGamma = 2.4;
// Constants of the PQ curve (SMPTE ST 2084)
constexpr double kM1 = 0.1593017578125, kM2 = 78.84375, kC1 = 0.8359375, kC2 = 18.8515625, kC3 = 18.6875;

constexpr ExponentTable kSrgbDecode(kSrgbGamma), kSrgbEncode(1 / kSrgbGamma);
constexpr ExponentTable kM1Power(kM1), kM2Power(kM2), kM1Root(1 / kM1), kM2Root(1 / kM2);

template <typename Curve>
double mirrored(double x, Curve curve) {
  return x < 0 ? -curve(-x) : curve(x);
}
}  // namespace

double table_pow(const ExponentTable& table, double x) {
  if (x > 1) return 1 / table_pow(table, 1 / x);
  if (x == 0) return 0;
  double result = 1;
  for (const auto& [limit, power] : table.steps)
    while (x <= limit) {
      x /= limit;
      result *= power;
    }
  // Between `limit` and 1.0, a straight line approximates the power.
  const auto& [limit, power] = table.steps.back();
  return result * (1 - (1 - x) / (1 - limit) * (1 - power));
}

double srgb_decode(double signal) {
  return mirrored(signal, [](double x) {
    return x <= 0.04045 ? x / 12.92 : table_pow(kSrgbDecode, (x + 0.055) / 1.055);
  });
}

double srgb_encode(double light) {
  return mirrored(
      light, [](double x) { return x < 0.0031308 ? 12.92 * x : 1.055 * table_pow(kSrgbEncode, x) - 0.055; });
}

double pq_eotf(double signal) {
  return mirrored(signal, [](double x) {
    const double v = table_pow(kM2Root, std::min(x, 1.0));
    return v <= kC1 ? 0 : table_pow(kM1Root, (v - kC1) / (kC2 - kC3 * v));
  });
}

double pq_inverse_eotf(double light) {
  return mirrored(light, [](double x) {
    const double v = table_pow(kM1Power, x);
    return table_pow(kM2Power, (kC1 + kC2 * v) / (1 + kC3 * v));
  });
}
