// Filters that scale a layer. A filter is a table of weights for the nine elements around a position. It has 32 phases,
// because positions lie between two elements.
#pragma once
#include <array>

#include "common/types.h"

namespace GXV {

struct ScalerFilter {
  static constexpr u32 kTapCount = 9, kPhaseCount = 32;
  static constexpr s32 kFixedPointOne = 4096;

  u32 threshold;  // the smallest scale that this filter is used for, with 20 fractional bits
  std::array<std::array<s16, kPhaseCount>, kTapCount> weights;
};

struct FilterBank {
  static constexpr u32 kUpscalingFilterIndex = 0, kUnscaledFilterIndex = 1, kMaxDownscalingFilterIndex = 8,
                       kFilterCount = 9;
  static constexpr u32 kFractionBits = 20;

  u32 select_filter(u32 source, u32 destination) const;

  std::array<ScalerFilter, kFilterCount> filters;
};

extern const FilterBank scaler_filters, compressed_filters;

}  // namespace GXV
