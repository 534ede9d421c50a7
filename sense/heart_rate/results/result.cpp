#include "sense/heart_rate/results/result.h"

#include <algorithm>

#include "common/numeric.h"

ArbiterResult result_for_window(const ResultWindow& window) {
  constexpr float kMotion = 0.001f;
  constexpr u8 kWorn = 205;
  const VarianceTracker& tracker = window.tracker;
  const bool has_best = window.tracker_flags & VarianceTracker::kWindowHasEstimate;
  const HeartRateEstimate& chosen = has_best ? tracker.best() : window.latest;
  const u64 age =
      has_best ? VarianceTracker::best_estimate_age_from_flags(window.tracker_flags) * sensing_second / 2 : 0;

  ArbiterResult result{.kind = ArbiterResult::kUncertainResult, .time = window.end - age};
  result.elapsed = result.time - window.start;
  result.heart_rate = static_cast<u8>(chosen.heart_rate);
  result.flags = window.sample_flags;
  if (!result.flags) {
    result.valid = has_best;
    result.best = has_best ? 255 : 0;
    result.confidence = static_cast<u8>(std::max(chosen.confidence, 0) * 255 / 100);
  }
  if (!window.is_strong) result.flags |= ArbiterResult::kWeakSignal;
  if (tracker.long_term_motion() > kMotion) result.flags |= ArbiterResult::kMotion;
  result.spread = float_to_uq_sat(24, tracker.long_term_motion());
  result.motion_count = window.motion_count;
  result.wear_score = window.wear_score;
  if (result.wear_score >= kWorn && result.confidence >= window.min_confidence)
    result.kind = ArbiterResult::kWatchIsWornResult;
  return result;
}
