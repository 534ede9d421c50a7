#include "display/blocks/layer/filters.h"

namespace GXV {
namespace {
// Creates a triangular filter. It covers the source elements that are combined to one element of the result. If the
// picture is not reduced, it covers the two source elements next to the position.
constexpr ScalerFilter make_filter(double scale, double width) {
  ScalerFilter filter{.threshold = static_cast<u32>(scale * (1 << FilterBank::kFractionBits)), .weights = {}};
  const double reach = scale < 1 ? width / scale : 1;
  for (u32 phase = 0; phase < ScalerFilter::kPhaseCount; ++phase) {
    const double center = ScalerFilter::kTapCount / 2 + phase / double{ScalerFilter::kPhaseCount} - 0.5;
    std::array<double, ScalerFilter::kTapCount> heights{};
    double sum = 0;
    for (u32 tap = 0; tap < heights.size(); ++tap) {
      const double distance = tap > center ? tap - center : center - tap;
      sum += heights[tap] = distance < reach ? 1 - distance / reach : 0;
    }
    s32 remaining = ScalerFilter::kFixedPointOne;
    for (u32 tap = 0; tap < heights.size(); ++tap) {
      filter.weights[tap][phase] = static_cast<s16>(heights[tap] / sum * ScalerFilter::kFixedPointOne + 0.5);
      remaining -= filter.weights[tap][phase];
    }
    filter.weights[ScalerFilter::kTapCount / 2][phase] += static_cast<s16>(remaining);
  }
  return filter;
}

constexpr FilterBank make_filter_bank(double width) {
  FilterBank bank{};
  for (u32 i = 0; i < FilterBank::kFilterCount; ++i)
    bank.filters[i] = make_filter(i ? (9 - i) / 8.0 : 1, width);
  return bank;
}
}  // namespace

constexpr FilterBank scaler_filters = make_filter_bank(1);
constexpr FilterBank compressed_filters = make_filter_bank(1.125);  // softer, to hide the edges of tiles

u32 FilterBank::select_filter(u32 source, u32 destination) const {
  if (source == destination) return kUnscaledFilterIndex;
  if (source < destination) return kUpscalingFilterIndex;
  const u32 scale = static_cast<u32>(((u64{destination} << (kFractionBits + 1)) / source + 1) / 2);
  u32 i = kUnscaledFilterIndex + 1;
  while (i < kMaxDownscalingFilterIndex && scale < filters[i].threshold) ++i;
  return i;
}

}  // namespace GXV
