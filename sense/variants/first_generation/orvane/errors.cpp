#include "sense/variants/first_generation/orvane/errors.h"

void OrvaneErrors::count(OrvaneErrorCounter error) {
  ++log[error];
  count_in_statistics(error);
}

void OrvaneErrors::count_in_statistics(OrvaneErrorCounter error) {
  constexpr u8 kNone = 0xFF;
  // For each error in the log, the index of the statistic that also counts it.
  constexpr u8 kTwins[kOrvaneErrorCount] = {0,  1,  19, 7,  23, 24, 8, 14, 10, 25, kNone,
                                            27, 28, 29, 16, 13, 20, 3, 18, 17, 22, kNone,
                                            15, 11, 30, 32, 31, 4,  5, 6,  43};
  if (kTwins[error] != kNone) ++statistics[kTwins[error]];
}

void OrvaneErrors::record_queue_level(u32 max_queued, u32 rise) {
  log[kMaxQueuedFrames].raise_to(max_queued);
  statistics[kQueueGrowth].count += rise;
}
