#include "display/colour/transfer_curve.h"

#include <algorithm>
#include <cmath>

#include "display/colour/transfer_functions.h"

namespace {
constexpr float kSrgbEncodingExponent = 0.41666666f;  // the exponent 1 / 2.4

double power(double x, float exponent) { return std::pow(static_cast<float>(x), exponent); }

// A power function above a threshold and a line below it
struct PowerCurveWithLinearToe {
  double operator()(double x) const {
    return x < threshold ? slope * x + below : power(double{params.a} * x + params.b, params.g) + above;
  }
  CurveParams params;
  double threshold, slope, below, above;
};

// Interpolates linearly between the entries, and extrapolates at both ends.
struct TableCurve {
  double operator()(double x) const {
    const double position = entries * x;
    const u32 index = position > 0 ? static_cast<u32>(position) : 0;
    const float* const from = values + std::min(index, entries - 2);
    return from[0] + (from[1] - from[0]) * static_cast<float>(position - index);
  }
  double find(double value) const {
    const float* const end = values + entries;
    const float* const next = std::lower_bound(values + 1, end - 1, static_cast<float>(value));
    const double rise = next[0] - next[-1];
    const double part = rise > 0 ? std::min((value - next[-1]) / rise, 1.0) : 1;
    return (static_cast<double>(next - values) - 1 + part) / entries;
  }
  const float* values;
  u32 entries;
};
}  // namespace

TransferCurve make_transfer_curve(const CurveDescriptor& descriptor) {
  const CurveParams& params = *descriptor.params;
  switch (params.type) {
    case kPowerCurve: return [g = params.g](double x) { return power(x, g); };
    case kZeroToeCurve: return PowerCurveWithLinearToe{params, -params.b / params.a, 0, 0, 0};
    case kFlatToeCurve: return PowerCurveWithLinearToe{params, -params.b / params.a, 0, params.c, 0};
    case kLinearToeCurve: return PowerCurveWithLinearToe{params, params.d, params.c, 0, 0};
    case kOffsetToeCurve: return PowerCurveWithLinearToe{params, params.d, params.c, params.f, params.e};
    case kPqEncodingCurve: return pq_inverse_eotf;
    case kPqDecodingCurve: return pq_eotf;
    case kTableCurve:
      return descriptor.table && params.entries >= 2
                 ? TransferCurve(TableCurve{descriptor.table, params.entries})
                 : nullptr;
    default: return nullptr;
  }
}

double invert_curve(const CurveDescriptor& descriptor, double value) {
  const CurveParams& params = *descriptor.params;
  const auto root = [&](double offset) {
    return (power(std::max(value - offset, 0.0), 1 / params.g) - params.b) / params.a;
  };
  switch (params.type) {
    case kPowerCurve: return power(value, 1 / params.g);
    case kZeroToeCurve:
    case kFlatToeCurve:
    case kLinearToeCurve: return root(0);
    case kOffsetToeCurve: return root(params.e);
    case kPqEncodingCurve: return pq_eotf(value);
    case kPqDecodingCurve: return pq_inverse_eotf(value);
    case kTableCurve:
      return descriptor.table && params.entries >= 2
                 ? TableCurve{descriptor.table, params.entries}.find(value)
                 : 0;
    default: return 0;
  }
}

TransferCurve compose(TransferCurve outer, TransferCurve inner) {
  return [outer = std::move(outer), inner = std::move(inner)](double x) { return outer(inner(x)); };
}

TransferCurve scaled_power(float exponent, float scale) {
  return [=](double x) { return power(x / scale, exponent) * scale; };
}

TransferCurve inverse_power(float exponent) {
  return [root = 1 / exponent](double x) { return power(x, root); };
}

TransferCurve add_linear_toe(TransferCurve inner, float factor) {
  const double end = 1.0 / factor, height = power(end, kInverseDisplayGamma);
  return [=, inner = std::move(inner)](double x) {
    return x < end ? inner(factor * x) * height : power(x, kInverseDisplayGamma);
  };
}

TransferCurve srgb_with_linear_toe(double scale) {
  const double height = power(1 / scale, kInverseDisplayGamma);
  return [=](double x) {
    if (x < 0.0031308 / scale) return 12.92 * x * scale * height;
    if (x < 1 / scale) return height * (1.055 * power(scale * x, kSrgbEncodingExponent) - 0.055);
    return power(x, kInverseDisplayGamma);
  };
}

TransferCurve add_contrast(TransferCurve inner, float strength) {
  const double first = inner(0), last = inner(1), margin = (last - first) * (strength * 0.5f);
  const double low = first + margin, high = last - margin;
  return [=, inner = std::move(inner)](double x) {
    const double y = inner(x);
    if (y < low) return first;
    return y > high ? last : (y - low) / (high - low);
  };
}
