#include "sense/front_ends/saturation_history.h"

#include <algorithm>

bool SaturationLimits::set(u32 wanted_window, u32 wanted_limit) {
  constexpr u32 kMin = 128, kMax = 4096;
  const bool has_window = wanted_window >= kMin && wanted_window <= kMax;
  window = static_cast<u16>(has_window ? wanted_window : kMin);
  if (!has_window) return false;
  limit = static_cast<u8>(std::max(wanted_limit, 1u));
  return wanted_limit;
}

bool SaturationHistory::add(bool is_saturated, u32 period, const SaturationLimits& limits) {
  if (period != period_) clear();
  period_ = period;
  const u32 frames = std::clamp(limits.window / std::max(period, 1u), 1u, kFrameCount);
  std::shift_right(frames_, frames_ + frames, 1);
  frames_[0] = is_saturated;
  total_ = static_cast<u32>(std::count(frames_, frames_ + frames, true));
  const u32 units = period >> 7;
  u32 most = 0;
  if (units) most = units <= limits.limit ? limits.limit / units : 1;
  return total_ && total_ >= most;
}
