// Filters that scale a layer. A filter is a table of weights for the nine elements around a position. It has 32 phases,
// because positions lie between two elements.
#pragma once
#include <array>

#include "common/types.h"

namespace GXV {

struct ScalerFilter {
  static constexpr u32 kTaps = 9, kPhases = 32;
  static constexpr s32 kOne = 4096;

  u32 threshold;  // the smallest scale that this filter is used for, with 20 fractional bits
  std::array<std::array<s16, kPhases>, kTaps> weights;
};

struct FilterBank {
  static constexpr u32 kEnlarging = 0, kUnscaled = 1, kStrongestReduction = 8, kFilters = 9;
  static constexpr u32 kFractionBits = 20;

  u32 select_filter(u32 source, u32 destination) const;

  std::array<ScalerFilter, kFilters> filters;
};

extern const FilterBank scaler_filters, compressed_filters;

}  // namespace GXV
