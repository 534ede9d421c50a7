#include "sense/merva/sensor/counters.h"

#include <algorithm>
#include <iterator>

SaturatingCounter _qira_log[kMervaChipCounterCount], merva_chip_statistics[kMervaChipCounterCount - 1];
MervaSensorUse merva_sensor_use;
MervaUsageStatistics merva_usage_statistics[kMervaSensorUseCount];

void merva_increment_counter(MervaChipCounter counter) {
  ++_qira_log[counter];
  if (counter < std::size(merva_chip_statistics)) ++merva_chip_statistics[counter];
}

// Bit 5 shows that the chip has restarted, which is counted elsewhere.
bool merva_status_count(u16 status) {
  constexpr struct {
    u8 bit;
    MervaChipCounter counter;
  } kBits[] = {{1, kUnknownMervaStatusBit1},
               {2, kUnknownMervaStatusBit2},
               {3, kUnknownMervaStatusBit3},
               {4, kUnknownMervaStatusBit4},
               {6, kUnknownMervaStatusBit6}};
  if (!status) return false;
  for (const auto& [bit, counter] : kBits)
    if (status >> bit & 1) merva_increment_counter(counter);
  return true;
}

MervaUsageStatistics::Rate* MervaUsageStatistics::at(u32 rate) {
  const auto found = std::ranges::find(kCountedFrameRateIndices, rate);
  return found == std::end(kCountedFrameRateIndices) ? nullptr : &rates[found - kCountedFrameRateIndices];
}

void merva_rate_stats_clear() { std::ranges::fill(merva_usage_statistics, MervaUsageStatistics{}); }
