#include "sense/merva/settings.h"

#include "sense/merva/sensor/rate.h"

MervaSettings merva_settings;

void MervaSettings::apply_calibrated_defaults() {
  dead_band = {.is_on = 1, .limit = 5, .decay = 250'000};
  contrast = 768;
  baseline = kMervaTrackedBaseline;
  orientation = {.threshold = 25, .filters = 1, .counts_both_directions = orientation.counts_both_directions};
}

u32 merva_rate_index_for_setting(u8 setting) {
  constexpr u8 kCountedFrameRateIndices[] = {kMervaMaxFrameRateIndex,     9,
                                             kMervaDefaultFrameRateIndex, 11,
                                             kMervaTurningFrameRateIndex, kMervaMaxFrameRateIndex};
  return setting < sizeof kCountedFrameRateIndices ? kCountedFrameRateIndices[setting]
                                                   : kMervaDefaultFrameRateIndex;
}
