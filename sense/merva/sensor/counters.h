// Counts events of the crown's sensor for the host. Each event is counted twice, since the host reads and clears two
// sets of counters: `_qira_log` with a request to the crown's device, and `merva_chip_statistics` with the statistics
// that all devices have.
#pragma once
#include "common/saturating.h"

enum MervaChipCounter : u32 {
  kUnknownMervaStatusBit2,
  kUnknownMervaStatusBit6,
  kMervaRestarts,
  kUnknownMervaStatusBit1,
  kUnknownMervaStatusBit4,
  kUnknownMervaStatusBit3,
  kMervaErrorFrames,  // frames whose status contains an error
  kMervaPowerCycles,
  kMervaChipCounterCount
};
extern SaturatingCounter _qira_log[kMervaChipCounterCount];
extern SaturatingCounter merva_chip_statistics[kMervaChipCounterCount - 1];

void merva_increment_counter(MervaChipCounter counter);
bool merva_status_count(u16 status);  // returns false if the status contains no event

// Usage statistics, separately for the two uses: following turns, and waiting for one.
enum MervaSensorUse : u8 { kMervaUsedForTurnTracking, kMervaUsedForTurnDetection, kMervaSensorUseCount };
extern MervaSensorUse merva_sensor_use;
struct MervaUsageStatistics {
  static constexpr u8 kCountedFrameRateIndices[] = {5, 9, 10, 11, 12, 13};
  struct Rate {
    SaturatingCounter frames, selections;
  } rates[6];
  SaturatingCounter starts, stops;

  Rate* at(u32 rate);  // returns null if this rate is not counted
};
static_assert(sizeof(MervaUsageStatistics) == 56);
extern MervaUsageStatistics merva_usage_statistics[kMervaSensorUseCount];
inline MervaUsageStatistics& merva_current_usage_statistics() {
  return merva_usage_statistics[merva_sensor_use];
}
void merva_rate_stats_clear();
