#include "display/burnin/processor/statistics.h"

#include <functional>

namespace {
u16 channel_light_loss(const BicParams& params, u32 history, u32 channel) {
  return static_cast<u16>(bic_loss(params, history, channel));
}

// Calculates a profile from the lowest or the highest value in each column, depending on `better`.
template <typename Better>
void fill_loss_percentiles(const BicParams& params, const BicSamples& samples, u32 channel,
                           std::span<u32> columns, Better better, BimStatistics::LossPercentiles& profile) {
  std::copy_n(samples.first, samples.width, columns.begin());
  for (u32 y = 1; y < samples.height; ++y) {
    const u32* const row = samples.first + u64{y} * samples.stride;
    for (u32 x = 0; x < samples.width; ++x)
      if (better(row[x], columns[x])) columns[x] = row[x];
  }
  std::ranges::sort(columns);
  for (u32 i = 0; i < profile.size(); ++i)
    profile[i][channel] =
        channel_light_loss(params, columns[u64{bim_percentile(i)} * samples.width / 1000], channel);
}
}  // namespace

void calculate_bim_statistics(const BicParams& params, const BicSamples& samples, u32 channel,
                              std::span<u32> scratch, BimStatistics& statistics) {
  const auto range = samples.range();
  const u32 median = bic_median_search(samples, range, (samples.size() + 1) / 2);
  statistics.lowest[channel] = channel_light_loss(params, range.lowest, channel);
  statistics.median[channel] = channel_light_loss(params, median, channel);
  statistics.highest[channel] = channel_light_loss(params, range.highest, channel);
  const auto columns = scratch.first(samples.width);
  fill_loss_percentiles(params, samples, channel, columns, std::less(), statistics.column_minima);
  fill_loss_percentiles(params, samples, channel, columns, std::greater(), statistics.column_maxima);
}

BicRegionLosses calculate_tbim_losses(const BicParams& params, const BicSamples& samples) {
  const auto range = samples.range();
  const u32 median = bic_median_search(samples, range, samples.size() / 2);
  const auto common = [&](u32 history) {
    return static_cast<u16>(bic_loss(params, history, 0, BicLossModel::common_parameters));
  };
  return {common(range.lowest), common(median), common(range.highest)};
}
