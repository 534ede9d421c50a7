#include "sense/variants/second_generation/heart_rate/drossel/detector.h"

#include <algorithm>

namespace {
constexpr VarianceTracker::Config kTrackerConfig{.min_confidence = 41, .includes_last_suppressed = true};
constexpr u8 kLastFilterTableIndex = DrosselBeats::kFilterTableCount - 1;
}  // namespace

DrosselBeatDetector::DrosselBeatDetector(const DrosselFilterTables& tables)
    : tables_{std::min(tables.lowest, kLastFilterTableIndex), std::min(tables.highest, kLastFilterTableIndex),
              std::min(tables.first, kLastFilterTableIndex)},
      tracker_(kTrackerConfig) {
  beats_.select_filter_table(tables_.first);
}

u32 DrosselBeatDetector::drossel_detect(float light, float motion) {
  u32 flags = 0;
  if (beats_.add(light))
    if (const auto quality = evaluate_beats(beats_, intervals_)) {
      quality_ = *quality;
      estimate_ = {quality->heart_rate, quality->confidence};
      flags = kNewBeats;
    }
  // The light of a watch that was taken off may show no beats at all.
  if (!beats_.has_recent_beat()) estimate_.confidence = 0;
  flags |= tracker_.variance_tracker_step(motion, estimate_) & ~u32{VarianceTracker::kFullSecondEnded};
  if (flags & VarianceTracker::kWindowClosed) close_window(flags & VarianceTracker::kWindowHasEstimate);
  if (flags & VarianceTracker::kLongWindowHasEstimate) choose_filter_table();
  if (flags & (VarianceTracker::kHalfSecondEnded | VarianceTracker::kLongWindowClosed))
    flags |= beats_.table() << 8;
  return flags;
}

void DrosselBeatDetector::close_window(bool has_best) {
  const u32 best = tracker_.best().heart_rate;
  rates_.add(has_best ? best : 0);
  irregularity_ = rates_.irregularity(best);
  irregularity_score_ = 0.5f * irregularity_ + 0.5f * (0.7f * quality_.spread + 0.3f * quality_.regularity);
}

void DrosselBeatDetector::choose_filter_table() {
  constexpr float kHeartRateLimits[] = {62, 72, 80, 90};
  smooth_rate_ =
      0.45f * smooth_rate_ + 0.55f * static_cast<float>(tracker_.best_long_window_estimate().heart_rate);
  const auto limit = std::ranges::upper_bound(kHeartRateLimits, smooth_rate_);
  beats_.select_filter_table(std::clamp<u32>(static_cast<u32>(limit - kHeartRateLimits), tables_.lowest,
                                             std::max(tables_.lowest, tables_.highest)));
}
