#include <utility>

#include "sense/variants/first_generation/orvane/orvane_pri.h"

Saturating _orvane_pri_error_log[kOrvaneErrors];
Saturating orvane_pri_statistics[44];

void orvane_pri_count(OrvaneError error) {
  constexpr u8 kNone = 0xFF;
  // The place of each error in the statistics.
  constexpr u8 kTwins[kOrvaneErrors] = {0,  1, 19, 7,  23, 24,    8,  14, 10, 25, kNone, 27, 28, 29, 16, 13,
                                        20, 3, 18, 17, 22, kNone, 15, 11, 30, 32, 31,    4,  5,  6,  43};
  ++_orvane_pri_error_log[error];
  if (kTwins[error] != kNone) ++orvane_pri_statistics[kTwins[error]];
}
