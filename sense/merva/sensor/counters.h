// What happens to the crown's sensor, counted for the host: in the device's own counters and once more in those of all
// devices, which are cleared for themselves.
#pragma once
#include "common/saturating.h"

enum MervaChipCounter : u32 {
  kMervaBit2,
  kMervaBit6,
  kMervaBit5,
  kMervaBit1,
  kMervaBit4,
  kMervaBit3,
  kMervaErrors,  // statuses that tell of one
  kMervaPowerCycles,
  kMervaChipCounters
};
extern Saturating _qira_log[kMervaChipCounters];
extern Saturating merva_chip_statistics[kMervaChipCounters - 1];

void merva_count(MervaChipCounter counter);
bool merva_status_count(u16 status);  // false: nothing has happened

// How much it is used, for itself in each of its two uses.
enum MervaUse : u8 { kMervaFollowsTurns, kMervaAwaitsTurns, kMervaUses };
extern MervaUse merva_use;
struct MervaUseStatistics {
  static constexpr u8 kRates[] = {5, 9, 10, 11, 12, 13};
  struct Rate {
    Saturating frames, selections;
  } rates[6];
  Saturating starts, stops;

  Rate* at(u32 rate);  // null: that isn't counted
};
static_assert(sizeof(MervaUseStatistics) == 56);
extern MervaUseStatistics merva_use_statistics[kMervaUses];
inline MervaUseStatistics& merva_statistics_now() { return merva_use_statistics[merva_use]; }
void merva_rate_stats_clear();
