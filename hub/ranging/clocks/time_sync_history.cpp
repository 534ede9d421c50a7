#include "hub/ranging/clocks/time_sync_history.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "hub/ranging/log.h"

void TimeSyncHistory::log_time_pairs(u64 a, u64 b) const {
  RHUNE_DEBUG("addTimeSyncEvent: %s t_a %llu t_b %llu", name_, to_long_long(a), to_long_long(b));
  RHUNE_DEBUG("addTimeSyncEvent: %s num %d", name_, count_);
  if (!count_) return;
  RHUNE_DEBUG("addTimeSyncEvent: %s mrt_a %llu mrt_t %llu", name_, to_long_long(newest_.times[0]),
              to_long_long(newest_.times[1]));
  RHUNE_DEBUG("addTimeSyncEvent: %s prt_a %llu prt_t %llu", name_, to_long_long(older_.times[0]),
              to_long_long(older_.times[1]));
}

void TimeSyncHistory::addTimeSyncEvent(u64 a, u64 b) {
  has_logged_error_ = false;
  if (is_log_verbose_) log_time_pairs(a, b);
  const auto [last_a, last_b] = newest_.times;
  const bool has_gone_back = a < last_a || b < last_b;
  const bool has_paused = a > last_a + limits_.longest_pause[0] || b > last_b + limits_.longest_pause[1];
  if (count_ && (has_gone_back || has_paused)) {
    const u32 reason = has_gone_back ? 1 : 2;
    RHUNE_ERROR("addTimeSyncEvent%u: %s t_a %llu mrt_a %llu", reason, name_, to_long_long(a),
                to_long_long(last_a));
    RHUNE_ERROR("addTimeSyncEvent%u: %s t_b %llu mrt_b %llu", reason, name_, to_long_long(b),
                to_long_long(last_b));
    clear();
  }
  older_ = newest_;
  newest_ = {{a, b}};
  count_ = std::min(count_ + 1, 2u);
}

bool TimeSyncHistory::should_log_error() const { return !std::exchange(has_logged_error_, true); }

// Logs why a time cannot be converted, but only once after each call of addTimeSyncEvent().
#define LOG_ONCE(...) \
  if (should_log_error()) RHUNE_ERROR(__VA_ARGS__)

bool TimeSyncHistory::convert_time(u32 from, u64 time, u64& result) const {
  const u32 to = 1 - from;
  const u64 limit = limits_.farthest[from];
  const auto &older = older_.times, &newest = newest_.times;
  if (count_ == 2)
    return _interpolateTwoEvents(older[from], newest[from], older[to], newest[to], time, limit, result);
  if (count_ == 1)
    return _extrapolateOneEvent(newest[from], newest[to], time, limit, result,
                                from ? 1 / limits_.rate : limits_.rate);
  LOG_ONCE("%s: %s numTimeSyncEvents_ (%d),allowTimeConversionWithSingleEvent (%d) ",
           from ? "b_to_a_time" : "a_to_b_time", name_, count_, true);
  return false;
}

// Returns whether `target` is in the range from `first` to `last`, or outside it by at most `limit`. `name_of_last` is
// for the log.
bool TimeSyncHistory::check_time_difference(u64 first, u64 last, const char* name_of_last, u64 target,
                                            u64 limit) const {
  const bool is_early = target < first && first - target > limit;
  const bool is_late = target > last && target - last > limit;
  if (!is_early && !is_late) return true;
  LOG_ONCE("%s t_target (%llu) %s (%llu)...e_lim (%llu)", name_, to_long_long(target),
           is_early ? "< t1" : name_of_last, to_long_long(is_early ? first : last), to_long_long(limit));
  return false;
}

bool TimeSyncHistory::_interpolateTwoEvents(u64 t1, u64 t2, u64 s1, u64 s2, u64 target, u64 limit,
                                            u64& result) const {
  if (!check_time_difference(t1, t2, "> t2", target, limit)) return false;
  if (t2 <= t1 || s2 <= s1) {
    if (!should_log_error()) return false;
    RHUNE_ERROR("%s t2 (%llu) <= t1 (%llu) || ...", name_, to_long_long(t2), to_long_long(t1));
    RHUNE_ERROR("... %s s2 (%llu) <= s1 (%llu)", name_, to_long_long(s2), to_long_long(s1));
    return false;
  }
  return extrapolate(s1, static_cast<double>(s2 - s1) / static_cast<double>(t2 - t1), target - t1, result);
}

bool TimeSyncHistory::_extrapolateOneEvent(u64 t1, u64 s1, u64 target, u64 limit, u64& result,
                                           double rate) const {
  return check_time_difference(t1, t1, "> t1", target, limit) && extrapolate(s1, rate, target - t1, result);
}

bool TimeSyncHistory::extrapolate(u64 s1, double rate, u64 distance, u64& result) const {
  const auto offset = static_cast<s64>(std::round(rate * static_cast<double>(static_cast<s64>(distance))));
  if (offset < 0 && s1 < static_cast<u64>(-offset)) {
    LOG_ONCE("%s s_offset %lld s1 %llu, negative s_target", name_, static_cast<long long>(offset),
             to_long_long(s1));
    return false;
  }
  result = s1 + static_cast<u64>(offset);
  return true;
}
