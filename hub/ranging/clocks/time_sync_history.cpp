#include "hub/ranging/clocks/time_sync_history.h"

#include <algorithm>
#include <cmath>

void TimeSyncHistory::addTimeSyncEvent(u64 a, u64 b) {
  const u64 now[] = {a, b};
  for (u32 clock = 0; clock < 2; ++clock) {
    const u64 before = newest_.times[clock];
    if (now[clock] < before || now[clock] - before > limits_.longest_pause[clock]) clear();
  }
  older_ = newest_;
  newest_ = {{a, b}};
  count_ = std::min(count_ + 1, 2u);
}

bool TimeSyncHistory::convert(u32 from, u64 time, u64& result, double rate) const {
  if (!count_) return false;
  const u64 *first = (count_ == 2 ? older_ : newest_).times, *last = newest_.times;
  const u32 to = 1 - from;
  const u64 limit = limits_.farthest[from];
  if (time < first[from] ? first[from] - time > limit : time > last[from] && time - last[from] > limit)
    return false;
  if (count_ == 2) {
    if (last[0] <= first[0] || last[1] <= first[1]) return false;
    rate = static_cast<double>(last[to] - first[to]) / static_cast<double>(last[from] - first[from]);
  }
  const auto offset =
      static_cast<s64>(std::round(rate * static_cast<double>(static_cast<s64>(time - first[from]))));
  if (offset < 0 && first[to] < static_cast<u64>(-offset)) return false;
  result = first[to] + static_cast<u64>(offset);
  return true;
}
