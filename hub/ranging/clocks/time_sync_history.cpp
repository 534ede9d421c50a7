#include "hub/ranging/clocks/time_sync_history.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "hub/ranging/log.h"

namespace {
constexpr const char* kName = "RH";  // the radio and the hub
}

void TimeSyncHistory::log_pairs(u64 a, u64 b) const {
  RHUNE_DEBUG("addTimeSyncEvent: %s t_a %llu t_b %llu", kName, llu(a), llu(b));
  RHUNE_DEBUG("addTimeSyncEvent: %s num %d", kName, count_);
  if (!count_) return;
  RHUNE_DEBUG("addTimeSyncEvent: %s mrt_a %llu mrt_t %llu", kName, llu(newest_.times[0]),
              llu(newest_.times[1]));
  RHUNE_DEBUG("addTimeSyncEvent: %s prt_a %llu prt_t %llu", kName, llu(older_.times[0]),
              llu(older_.times[1]));
}

void TimeSyncHistory::addTimeSyncEvent(u64 a, u64 b) {
  has_complained_ = false;
  if (is_log_verbose_) log_pairs(a, b);
  const auto [last_a, last_b] = newest_.times;
  const bool has_gone_back = a < last_a || b < last_b;
  const bool has_paused = a > last_a + limits_.longest_pause[0] || b > last_b + limits_.longest_pause[1];
  if (count_ && (has_gone_back || has_paused)) {
    const u32 reason = has_gone_back ? 1 : 2;
    RHUNE_ERROR("addTimeSyncEvent%u: %s t_a %llu mrt_a %llu", reason, kName, llu(a), llu(last_a));
    RHUNE_ERROR("addTimeSyncEvent%u: %s t_b %llu mrt_b %llu", reason, kName, llu(b), llu(last_b));
    clear();
  }
  older_ = newest_;
  newest_ = {{a, b}};
  count_ = std::min(count_ + 1, 2u);
}

bool TimeSyncHistory::is_first_complaint() const { return !std::exchange(has_complained_, true); }

bool TimeSyncHistory::is_near(u32 from, u64 time, const Pair& first) const {
  const u64 earliest = first.times[from], latest = newest_.times[from], limit = limits_.farthest[from];
  const bool is_early = time < earliest && earliest - time > limit;
  const bool is_late = time > latest && time - latest > limit;
  if ((is_early || is_late) && is_first_complaint())
    RHUNE_ERROR("%s t_target (%llu) %s (%llu)...e_lim (%llu)", kName, llu(time),
                is_early      ? "< t1"
                : count_ == 2 ? "> t2"
                              : "> t1",
                llu(is_early ? earliest : latest), llu(limit));
  return !is_early && !is_late;
}

bool TimeSyncHistory::convert(u32 from, u64 time, u64& result) const {
  const u32 to = 1 - from;
  if (!count_) {
    if (is_first_complaint())
      RHUNE_ERROR("%s: %s numTimeSyncEvents_ (%d),allowTimeConversionWithSingleEvent (%d) ",
                  from ? "b_to_a_time" : "a_to_b_time", kName, 0, 1);
    return false;
  }
  const Pair& first = count_ == 2 ? older_ : newest_;
  if (!is_near(from, time, first)) return false;
  const u64 t1 = first.times[from], s1 = first.times[to];
  double rate = from ? 1 / limits_.rate : limits_.rate;
  if (count_ == 2) {
    const u64 t2 = newest_.times[from], s2 = newest_.times[to];
    if (t2 <= t1 || s2 <= s1) {
      if (!is_first_complaint()) return false;
      RHUNE_ERROR("%s t2 (%llu) <= t1 (%llu) || ...", kName, llu(t2), llu(t1));
      RHUNE_ERROR("... %s s2 (%llu) <= s1 (%llu)", kName, llu(s2), llu(s1));
      return false;
    }
    rate = static_cast<double>(s2 - s1) / static_cast<double>(t2 - t1);
  }
  const auto offset = static_cast<s64>(std::round(rate * static_cast<double>(static_cast<s64>(time - t1))));
  if (offset < 0 && s1 < static_cast<u64>(-offset)) {
    if (is_first_complaint())
      RHUNE_ERROR("%s s_offset %lld s1 %llu, negative s_target", kName, static_cast<long long>(offset),
                  llu(s1));
    return false;
  }
  result = s1 + static_cast<u64>(offset);
  return true;
}
