#include "sense/variants/second_generation/bexite/error_log.h"

SaturatingCounter _bexite_pri_error_log[kLoggedErrors];
SaturatingCounter bexite_pri_statistics[kBexiteErrorCount - 2];

SaturatingCounter& bexite_pri_statistic(u32 error) {
  constexpr u32 kFirstUnused = 4, kSecondUnused = 14;
  return bexite_pri_statistics[error - (error > kFirstUnused) - (error > kSecondUnused)];
}

void bexite_pri_count_error(u32 error) {
  if (error < kLoggedErrors) ++_bexite_pri_error_log[error];
  ++bexite_pri_statistic(error);
}
