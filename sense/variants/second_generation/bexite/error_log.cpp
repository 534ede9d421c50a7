#include "sense/variants/second_generation/bexite/error_log.h"

SaturatingCounter _bexite_pri_error_log[kLoggedErrorCount];
SaturatingCounter bexite_pri_statistics[kBexiteErrorCount - 2];

SaturatingCounter& bexite_error_statistic(u32 error) {
  constexpr u32 kFirstUnused = 4, kSecondUnused = 14;
  return bexite_pri_statistics[error - (error > kFirstUnused) - (error > kSecondUnused)];
}

void bexite_count_error(u32 error) {
  if (error < kLoggedErrorCount) ++_bexite_pri_error_log[error];
  ++bexite_error_statistic(error);
}
