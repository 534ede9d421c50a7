#include "hub/motion/fall/tilt_turns.h"

#include <algorithm>

namespace {
using SampleIndices = QVRRingBuffer<u8, TiltHistory::capacity()>;

class TiltReversals {
 public:
  explicit TiltReversals(const TiltHistory& history)
      : history_(history), last_(static_cast<u8>(history.count() - 1)) {
    detect_turning_points();
    detect_reversals();
  }
  void fill_features(FallImpactRecord& impact) const;

 private:
  float at(u32 i) const { return history_.at(i).degrees; }
  float tilt_change(u32 from, u32 to) const { return at(to) - at(from); }

  bool is_turning_point_candidate(u32 i) const;
  bool is_turning_point(u32 last, u32 candidate, u32 next) const;
  void detect_turning_points();
  void detect_reversals();
  u32 nearest_reversal(u32 impact) const;
  void fill_features_around(u32 impact, FallImpactRecord& out) const;

  const TiltHistory& history_;
  const u8 last_;
  SampleIndices turning_points_;  // where straight segments meet
  SampleIndices reversals_;       // where the direction of the turn reverses
};

bool TiltReversals::is_turning_point_candidate(u32 i) const {
  if (i == 0 || i == last_) return true;
  if (i + 2 > last_) return false;
  return tilt_change(i, i + 1) * tilt_change(i - 1, i) < 0 ||
         std::fabs(at(i + 2) - 2 * at(i + 1) + at(i)) > 1;
}

// Returns whether the tilt curve bends at `candidate`. Compares the slope from the last corner to `candidate` with the
// slope from the last corner to `next`.
bool TiltReversals::is_turning_point(u32 last, u32 candidate, u32 next) const {
  const float to_next = tilt_change(last, next) / static_cast<float>(next - last);
  const float to_this = tilt_change(last, candidate) / static_cast<float>(candidate - last);
  const float ratio = to_next / to_this;
  const float angle = std::fabs(std::atan2(to_this - to_next, 1 + to_next * to_this)) * kDegreesPerRadian;
  const float step = std::fabs(tilt_change(candidate, next));
  const u32 distance = next - candidate;
  if (std::fabs(to_next * to_this) < 0.01f && ratio < 10) return false;
  if (ratio <= 0) return distance > 2 || step >= 10;
  return angle >= 2 && !(distance < 4 && step < 3);
}

void TiltReversals::detect_turning_points() {
  turning_points_.push(0);
  u32 candidate = 0;
  for (u32 next = 1; next <= last_; ++next) {
    if (!is_turning_point_candidate(next)) continue;
    if (candidate && is_turning_point(turning_points_.newest(), candidate, next))
      turning_points_.push(static_cast<u8>(candidate));
    candidate = next;
  }
  turning_points_.push(last_);
}

// Finds the places where the forearm reverses the direction of its turn. A segment with hardly any change is added to
// its neighbours.
void TiltReversals::detect_reversals() {
  constexpr float kLittle = 10;
  const u32 n = turning_points_.count() - 1;
  const auto stretch = [&](u32 i) { return tilt_change(turning_points_.at(i), turning_points_.at(i + 1)); };
  float before = 0;
  reversals_.push(0);
  for (u32 i = 0; i < n; ++i) {
    float turned = stretch(i);
    if (std::fabs(turned) < kLittle) {
      if (i == 0)
        turned = n > 1 ? stretch(1) : turned;
      else if (i + 1 == n || before * stretch(i + 1) > 0)
        turned = before;
    }
    if (i && before * turned < 0) reversals_.push(turning_points_.at(i));
    before = turned;
  }
  reversals_.push(last_);
}

u32 TiltReversals::nearest_reversal(u32 impact) const {
  const auto distance = [&](u32 turn) {
    return std::abs(static_cast<int>(reversals_.at(turn)) - static_cast<int>(impact));
  };
  u32 nearest = 0;
  for (u32 i = 1; i < reversals_.count(); ++i)
    if (distance(i) < distance(nearest)) nearest = i;
  return nearest;
}

void TiltReversals::fill_features(FallImpactRecord& out) const {
  const auto distance = [&](u32 i) {
    return std::llabs(static_cast<s64>(history_.at(i).time - out.peakTimestamp));
  };
  u32 impact = 0;
  for (u32 i = 1; i <= last_; ++i)
    if (distance(i) < distance(impact)) impact = i;
  out.tilt_at_impact = at(impact);
  if (reversals_.count() >= 3) {
    fill_features_around(impact, out);
    return;
  }
  out.tilt_before = tilt_change(0, impact);
  out.tilt_after = tilt_change(impact, last_);
  out.max_before = std::fabs(out.tilt_before);
  out.max_after = std::fabs(out.tilt_after);
}

void TiltReversals::fill_features_around(u32 impact, FallImpactRecord& out) const {
  constexpr int kNear = 30;  // in samples
  const u32 turn = nearest_reversal(impact), index = reversals_.at(turn), n = reversals_.count();
  const bool is_near = std::abs(static_cast<int>(index) - static_cast<int>(impact)) <= kNear;
  const bool is_first = turn == 0, is_last = turn + 1 == n;
  // Numbers of the movements next to the impact; movement k is from turn k - 1 to turn k.
  u32 first_after = turn + 1, last_before = turn;

  if (is_near && !is_first && !is_last) {  // the arm reversed its turn at the impact
    out.tilt_before = tilt_change(reversals_.at(turn - 1), index);
    out.tilt_after = tilt_change(index, reversals_.at(turn + 1));
    out.tilt_at_impact = at(index);
  } else if (is_last || (!is_near && index > impact)) {
    out.tilt_before = tilt_change(reversals_.at(turn - 1), impact);
    out.tilt_after = tilt_change(impact, index);
    last_before = turn - 1;
    if (is_last) first_after = n;
  } else {
    out.tilt_before = tilt_change(index, impact);
    out.tilt_after = tilt_change(impact, reversals_.at(turn + 1));
    first_after = turn + 2;
  }

  out.max_before = std::fabs(out.tilt_before);
  out.max_after = std::fabs(out.tilt_after);
  for (u32 k = 1; k < n; ++k) {
    const float turned = std::fabs(tilt_change(reversals_.at(k - 1), reversals_.at(k)));
    if (k <= last_before) out.max_before = std::max(out.max_before, turned);
    if (k >= first_after) out.max_after = std::max(out.max_after, turned);
  }
}
}  // namespace

void fill_tilt_features(const TiltHistory& history, FallImpactRecord& impact) {
  TiltReversals(history).fill_features(impact);
}
