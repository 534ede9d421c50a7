#include "hub/motion/compass/history.h"

#include <algorithm>

#include "common/durations.h"

namespace {
constexpr u64 kMaxFitAge = 2 * kHour;
constexpr float kMaxSquaredDistanceOfSameOffsets = 17.639997f,
                kMaxSquaredDistanceOfSimilarOffsets = 158.75998f;  // squares of 4.2 and 12.6 microtesla
constexpr u32 kMinAgreeingFits = 3;                                // number of fits that have to agree

// Returns the squared distance between the offsets of two calibrations, in squared microtesla.
float distance(const CompassCalibration& a, const CompassCalibration& b) {
  const Vector3 d = hard_iron_offset(a) - hard_iron_offset(b);
  return dot(d, d);
}

bool are_similar(const CompassCalibration& a, const CompassCalibration& b) {
  const float radius = earth_field_strength(a);
  return distance(a, b) < kMaxSquaredDistanceOfSameOffsets &&
         std::fabs(earth_field_strength(b) - radius) < 0.2f * radius;
}

bool is_good_fit(const CompassCalibration& fit) {
  return fit.radius_error < 0 ? fit.probability >= 0.8f
                              : fit.probability >= 0.52f && fit.radius_error <= 0.2f;
}
}  // namespace

void CalibrationHistory::clear(bool keeps_current) {
  entries_.clear();
  if (keeps_current && current_.source) entries_.push(current_);
  score_ = entries_.count() ? std::min(score_, 1.0f / kMaxFits) : 0;
}

void CalibrationHistory::activate(const CompassCalibration& fit) {
  current_ = fit;
  current_.source = kConfirmedFit;
  current_.agrees_with_history = score_ >= 0.2f;
}

bool CalibrationHistory::add_fit(const CompassCalibration& fit, u64 time) {
  if (!fit.source) return false;
  if (!is_good_fit(fit)) {
    const bool is_better =
        fit.probability > std::max(current_.probability, 0.05f) && score_ <= 1.0f / kMaxFits;
    if (is_better) activate(fit);
    return is_better;
  }
  if (!store_fit(fit, time)) return false;

  const Candidate newest = evaluate_candidate(entries_.newest());
  const bool is_better = this->is_better(newest);
  if (entries_.count() < kMinAgreeingFits)
    return is_better && score_ <= 0.2f && replace_current_calibration(newest, newest.best->time);
  const Candidate best = find_best_fit(time, newest);
  if (best.support < kMinAgreeingFits)
    return is_better && replace_current_calibration(newest, newest.best->time);
  const u64 seen = std::max(best.best->time, best.entry->time);
  return is_more_recent(best, seen) && replace_current_calibration(best, seen);
}

// Stores a fit, normally at intervals of a minute, but after a few seconds if it is very good. Within the interval, a
// more probable fit replaces the newest entry. Returns whether the fit was stored.
bool CalibrationHistory::store_fit(const CompassCalibration& fit, u64 time) {
  CompassCalibration entry = fit;
  entry.time = time;
  if (!entries_.count() || time >= next_at_) {
    next_at_ = time + kMinute;
    entries_.push(entry);
    return true;
  }
  const float p = fit.probability, error = fit.radius_error;
  const u64 passed = time - entries_.newest().time;
  const bool is_excellent = p >= 0.95f || (p > 0.8f && error >= 0 && error <= 0.102f);
  if ((is_excellent && passed >= kSecond) || (p > 0.8f && error >= 0 && passed >= 5 * kSecond)) {
    entries_.push(entry);
    return true;
  }
  if (p <= entries_.newest().probability) return false;
  entries_.at(entries_.count() - 1) = entry;
  return true;
}

CalibrationHistory::Candidate CalibrationHistory::evaluate_candidate(const CompassCalibration& entry) const {
  Candidate result{.support = 0, .entry = &entry, .best = nullptr};
  for (u32 i = 0; i < entries_.count(); ++i) {
    const CompassCalibration& other = entries_.at(i);
    if (&other != &entry && !are_similar(entry, other)) continue;
    ++result.support;
    if (!result.best || other.probability > result.best->probability) result.best = &other;
  }
  return result;
}

bool CalibrationHistory::is_better(const Candidate& candidate) const {
  return candidate.score() > score_ ||
         (candidate.score() == score_ && candidate.best->probability >= current_.probability);
}

// Returns the best candidate. Searches from the newest entry backwards, until a candidate is good enough.
CalibrationHistory::Candidate CalibrationHistory::find_best_fit(u64 time, const Candidate& newest) const {
  Candidate best = newest;
  for (u32 i = entries_.count() - 1; i-- > 0;) {
    if (best.support >= kMinAgreeingFits && time - best.entry->time < kMaxFitAge &&
        best.best->probability > 0.8f)
      break;
    const Candidate next = evaluate_candidate(entries_.at(i));
    const bool is_less_probable = next.best->probability <= 0.95f * best.best->probability;
    if (next.support > best.support + is_less_probable) best = next;
  }
  return best;
}

// Returns whether the candidate should replace the current calibration. If the offsets of both are similar, the better
// score decides. The more the offsets differ, the more the newer calibration is preferred.
bool CalibrationHistory::is_more_recent(const Candidate& candidate, u64 time) const {
  const float gained_score = candidate.score() - score_;
  const float gained = candidate.best->probability - current_.probability;
  const float apart = distance(*candidate.best, current_);
  if (apart < kMaxSquaredDistanceOfSameOffsets)
    return (gained_score > 0 && gained > -0.04f) || (gained_score == 0 && gained > 0);
  if (apart < kMaxSquaredDistanceOfSimilarOffsets && time <= current_.time + kMaxFitAge)
    return time > current_.time && (gained_score > 0 || gained > -0.1f);
  return time > current_.time;
}

bool CalibrationHistory::replace_current_calibration(const Candidate& candidate, u64 time) {
  score_ = candidate.score();
  activate(*candidate.best);
  current_.time = time;
  return true;
}
