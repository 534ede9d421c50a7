#include "display/colour/leakage_curve.h"

#include <cmath>

#include "display/colour/transfer_functions.h"
#include "display/library/log.h"

u8 NestedRecordReader::read_byte() {
  if (!can_read()) {
    for (NestedRecordReader* each = this; each; each = each->parent_) each->is_exhausted_ = true;
    return 0;
  }
  --remaining_;
  if (parent_) return parent_->read_byte();
  const u8 byte = bytes_.front();
  bytes_ = bytes_.subspan(1);
  return byte;
}

u32 NestedRecordReader::read_word() {
  u32 word = 0;
  for (u32 i = 0; i < 4; ++i) word |= u32{read_byte()} << 8 * i;
  return word;
}

double NestedRecordReader::read_rational() {
  const s32 numerator = static_cast<s32>(read_word());
  const u32 denominator = read_word();
  if (denominator) return static_cast<double>(numerator) / denominator;
  log_error("GXV %s: denominator = 0\n", __func__);
  return numerator;
}

namespace {
double evaluate(const CurveSegment& curvelet, double x) {
  const auto& p = curvelet.parameters;
  switch (curvelet.kind) {
    case CurveSegment::kPolynomial: {
      double y = 0;
      for (const double coefficient : p) y = y * x + coefficient;
      return y;
    }
    case CurveSegment::kPower:
      return p[1] * std::pow(static_cast<float>(p[0] * x + p[2]), static_cast<float>(p[4])) + p[3];
    case CurveSegment::kSrgbEncode: return srgb_encode(x);
    case CurveSegment::kSrgbDecode: return srgb_decode(x);
    default: return x;
  }
}
}  // namespace

double evaluate_curve(std::span<const CurveSegment> curve, double x) {
  if (curve.empty()) {
    log_error("GXV curve op: no curvelet found\n");
    return x;
  }
  for (const CurveSegment& curvelet : curve)
    if (curvelet.start <= x) return evaluate(curvelet, x);
  return evaluate(curve.back(), x);
}
