#include "sense/merva/sensor/counters.h"

#include <algorithm>
#include <iterator>

SaturatingCounter _qira_log[kMervaChipCounterCount], merva_chip_statistics[kMervaChipCounterCount - 1];
MervaUse merva_use;
MervaUseStatistics merva_use_statistics[kMervaUseCount];

void merva_increment_counter(MervaChipCounter counter) {
  ++_qira_log[counter];
  if (counter < std::size(merva_chip_statistics)) ++merva_chip_statistics[counter];
}

// Bit 5 shows that the chip has restarted, which is counted elsewhere.
bool merva_status_count(u16 status) {
  constexpr struct {
    u8 bit;
    MervaChipCounter counter;
  } kBits[] = {{1, kMervaStatusBit1},
               {2, kMervaStatusBit2},
               {3, kMervaStatusBit3},
               {4, kMervaStatusBit4},
               {6, kMervaStatusBit6}};
  if (!status) return false;
  for (const auto& [bit, counter] : kBits)
    if (status >> bit & 1) merva_increment_counter(counter);
  return true;
}

MervaUseStatistics::Rate* MervaUseStatistics::at(u32 rate) {
  const auto found = std::ranges::find(kRates, rate);
  return found == std::end(kRates) ? nullptr : &rates[found - kRates];
}

void merva_rate_stats_clear() { std::ranges::fill(merva_use_statistics, MervaUseStatistics{}); }
