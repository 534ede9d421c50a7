#include "sense/merva/settings.h"

#include "sense/merva/sensor/rate.h"

MervaSettings merva_settings;

void MervaSettings::calibrated() {
  dead_band = {.is_on = 1, .limit = 5, .decay = 250'000};
  contrast = 768;
  baseline = kMervaTrackedBaseline;
  orientation = {.threshold = 25, .filters = 1, .counts_both_ways = orientation.counts_both_ways};
}

u32 merva_rate_for(u8 setting) {
  constexpr u8 kRates[] = {kMervaFastestRate, 9, kMervaUsualRate, 11, kMervaTurningRate, kMervaFastestRate};
  return setting < sizeof kRates ? kRates[setting] : kMervaUsualRate;
}
