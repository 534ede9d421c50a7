// Counts events of the crown's sensor for the host. Each event is counted twice, since the host reads and clears two
// sets of counters: `_qira_log` with a request to the crown's device, and `merva_chip_statistics` with the statistics
// that all devices have.
#pragma once
#include "common/saturating.h"

enum MervaChipCounter : u32 {
  kMervaBit2,
  kMervaBit6,
  kMervaBit5,
  kMervaBit1,
  kMervaBit4,
  kMervaBit3,
  kMervaErrors,  // frames whose status contains an error
  kMervaPowerCycles,
  kMervaChipCounters
};
extern Saturating _qira_log[kMervaChipCounters];
extern Saturating merva_chip_statistics[kMervaChipCounters - 1];

void merva_count(MervaChipCounter counter);
bool merva_status_count(u16 status);  // returns false if the status contains no event

// Usage statistics, separately for the two uses: following turns, and waiting for one.
enum MervaUse : u8 { kMervaTrackingTurns, kMervaAwaitingTurns, kMervaUses };
extern MervaUse merva_use;
struct MervaUseStatistics {
  static constexpr u8 kRates[] = {5, 9, 10, 11, 12, 13};
  struct Rate {
    Saturating frames, selections;
  } rates[6];
  Saturating starts, stops;

  Rate* at(u32 rate);  // returns null if this rate is not counted
};
static_assert(sizeof(MervaUseStatistics) == 56);
extern MervaUseStatistics merva_use_statistics[kMervaUses];
inline MervaUseStatistics& merva_statistics_now() { return merva_use_statistics[merva_use]; }
void merva_rate_stats_clear();
