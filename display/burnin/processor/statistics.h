// Statistics of a panel's wear for the host. Losses are in units of 0.01 %.
#pragma once
#include <span>

#include "display/burnin/processor/loss.h"
#include "display/burnin/processor/samples.h"

using BicLightLosses = std::array<u16, 3>;  // a loss for each colour

struct BimStatistics {
  static constexpr u32 kPercentileCount = 52;
  using LossPercentiles = std::array<BicLightLosses, kPercentileCount>;

  BicLightLosses lowest, median, highest;
  // `column_maxima` is calculated from the highest loss in each column of the panel, `column_minima` from the lowest.
  // Both contain the percentiles of these losses (see `bim_percentile`).
  LossPercentiles column_maxima, column_minima;
};
struct BimRecord {
  u32 is_valid;
  BimStatistics statistics;
};
static_assert(sizeof(BimRecord) == 648);

struct BicRegionLosses {
  u16 lowest, median, highest;
};
struct TbimRecord {
  static constexpr u32 kVersion = 2, kMaxRegions = 200;

  u32 version;
  u32 region_count;
  std::array<std::array<BicRegionLosses, kMaxRegions>, 3> losses;
};
static_assert(sizeof(TbimRecord) == 3608);

// A region of the panel, both ends included. The columns and rows are those of the green subpixels; on some panels,
// there are only half as many columns of red and of blue subpixels.
struct BicRegion {
  u32 left, top, right, bottom;
};

// Returns the percentile in units of 0.1 %: 5, then 10 to 990 in steps of 20, and 995.
constexpr u32 bim_percentile(u32 index) {
  if (index == 0) return 5;
  return index == BimStatistics::kPercentileCount - 1 ? 995 : 20 * index - 10;
}

// `scratch` must have room for `samples.width` values.
void calculate_bim_statistics(const BicParams& params, const BicSamples& samples, u32 channel,
                              std::span<u32> scratch, BimStatistics& statistics);
BicRegionLosses calculate_tbim_losses(const BicParams& params, const BicSamples& samples);
