#include "display/colour/transfer_functions.h"

#include <algorithm>
#include <cmath>

#include "display/colour/exponent_table.h"

namespace {
// Constant of the sRGB curve (IEC 61966-2-1)
constexpr double kSrgbGamma = 2.4;
// Constants of the PQ curve (SMPTE ST 2084)
constexpr double kPqM1 = 0.1593017578125, kPqM2 = 78.84375, kPqC1 = 0.8359375, kPqC2 = 18.8515625,
                 kPqC3 = 18.6875;

constexpr ExponentTable kSrgbDecodingTable(kSrgbGamma), kSrgbEncodingTable(1 / kSrgbGamma);
constexpr ExponentTable kPqM1Power(kPqM1), kPqM2Power(kPqM2), kPqM1Root(1 / kPqM1), kPqM2Root(1 / kPqM2);

template <typename Curve>
double evaluate_odd_function(double x, Curve curve) {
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
  return evaluate_odd_function(signal, [](double x) {
    return x <= 0.04045 ? x / 12.92 : table_pow(kSrgbDecodingTable, (x + 0.055) / 1.055);
  });
}

double srgb_encode(double light) {
  return evaluate_odd_function(light, [](double x) {
    return x < 0.0031308 ? 12.92 * x : 1.055 * table_pow(kSrgbEncodingTable, x) - 0.055;
  });
}

double pq_eotf(double signal) {
  return evaluate_odd_function(signal, [](double x) {
    const double v = table_pow(kPqM2Root, std::min(x, 1.0));
    return v <= kPqC1 ? 0 : table_pow(kPqM1Root, (v - kPqC1) / (kPqC2 - kPqC3 * v));
  });
}

double pq_inverse_eotf(double light) {
  return evaluate_odd_function(light, [](double x) {
    const double v = table_pow(kPqM1Power, x);
    return table_pow(kPqM2Power, (kPqC1 + kPqC2 * v) / (1 + kPqC3 * v));
  });
}
