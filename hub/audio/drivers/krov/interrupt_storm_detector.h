// Detects events that occur so often that handling them would block everything else.
#pragma once
#include <array>

#include "common/types.h"

class InterruptStormDetector {
 public:
  constexpr void restart(u64 now) {
    start_ = now;
    before_ = counts_;
  }

  // Counts the events (one bit each), and returns those that should be masked.
  constexpr u32 count(u32 events, u64 now) {
    u32 storming = 0;
    for (u32 i = 0; i < counts_.size(); ++i) {
      counts_[i] += events >> i & 1;
      if (counts_[i] - before_[i] >= kStormThreshold) storming |= 1u << i;
    }
    if (!storming || now - start_ <= kStormWindow) return storming;
    restart(now);
    return 0;
  }

 private:
  static constexpr u32 kStormThreshold = 4;
  static constexpr u64 kStormWindow = 50'000;  // in microseconds

  std::array<u32, 2> counts_{}, before_{};
  u64 start_ = 0;
};
