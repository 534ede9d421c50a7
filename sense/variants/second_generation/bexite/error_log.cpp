#include "sense/variants/second_generation/bexite/error_log.h"

Saturating _bexite_pri_error_log[kLoggedErrors];
Saturating bexite_pri_statistics[kBexiteErrors - 2];

Saturating& bexite_pri_statistic(u32 error) {
  constexpr u32 kFirstUnused = 4, kSecondUnused = 14;
  return bexite_pri_statistics[error - (error > kFirstUnused) - (error > kSecondUnused)];
}

void bexite_pri_count(u32 error) {
  if (error < kLoggedErrors) ++_bexite_pri_error_log[error];
  ++bexite_pri_statistic(error);
}
