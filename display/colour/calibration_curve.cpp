#include "display/colour/calibration_curve.h"

#include <algorithm>

namespace {
double value_at(std::span<const LutKnot> pairs, u32 code) {
  const auto next = std::ranges::lower_bound(pairs, code, {}, &LutKnot::position);
  if (next == pairs.begin()) return next->value * 0x1p-20;
  if (next == pairs.end()) return pairs.back().value * 0x1p-20;
  const LutKnot &from = next[-1], &to = *next;
  const double part = static_cast<double>(code - from.position) / (to.position - from.position);
  return (from.value + part * (static_cast<double>(to.value) - from.value)) * 0x1p-20;
}
}  // namespace

TransferCurve calibration_curve(std::vector<double> positions, std::span<const LutKnot> pairs) {
  return [positions = std::move(positions), pairs](double x) {
    const auto found = std::ranges::lower_bound(positions, x);
    const u32 last = static_cast<u32>(positions.size()) - 1;
    const u32 high = std::min(static_cast<u32>(found - positions.begin()), last);
    const u32 low = high ? high - 1 : 0;
    if (x >= positions[high]) return value_at(pairs, high);
    if (x <= positions[low]) return value_at(pairs, low);
    const double from = value_at(pairs, low),
                 part = (x - positions[low]) / (positions[high] - positions[low]);
    return from + part * (value_at(pairs, high) - from);
  };
}

TransferCurve calibration_curve(const CurveCalibrationProvider& provider) {
  const auto [pairs, count] = provider.get_engamma_layout();
  std::vector<double> positions(count);
  if (!count || !provider.fill_sample_positions(positions)) return nullptr;
  return calibration_curve(std::move(positions), pairs);
}
