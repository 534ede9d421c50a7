#include "display/colour/transfer_curve.h"

#include <cmath>

namespace {
constexpr float kDisplayRoot = 0.45454547f, kSrgbRoot = 0.41666666f;  // 1 / 2.2 and 1 / 2.4

double power(double x, float exponent) { return std::pow(static_cast<float>(x), exponent); }

}  // namespace

TransferCurve srgb_with_toe(double scale) {
  const double height = power(1 / scale, kDisplayRoot);
  return [=](double x) {
    if (x < 0.0031308 / scale) return 12.92 * x * scale * height;
    if (x < 1 / scale) return height * (1.055 * power(scale * x, kSrgbRoot) - 0.055);
    return power(x, kDisplayRoot);
  };
}

TransferCurve with_contrast(TransferCurve inner, float strength) {
  const double first = inner(0), last = inner(1), margin = (last - first) * (strength * 0.5f);
  const double low = first + margin, high = last - margin;
  return [=, inner = std::move(inner)](double x) {
    const double y = inner(x);
    return y < low ? first : y > high ? last : (y - low) / (high - low);
  };
}
