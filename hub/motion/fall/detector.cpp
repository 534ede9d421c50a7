/*
 * Selects the kind of fall from the tilt before and after the impact, looks up prior odds for it,
 * and turns them into a score with fall_likelihood(). The score must reach the threshold of that
 * kind, and separate checks of the ground contact, the jolts and, when cycling, the bicycle must
 * pass as well. An impact whose score is too low gets a second chance as a near fall, with other
 * weights. Failed checks are combined into one reason for the host.
 */
#include "hub/motion/fall/detector.h"

#include "hub/motion/core/log.h"

namespace {
// There are three kinds of falls, which differ in the direction in which the arm turned. These functions return the
// odds of each kind, depending on the angles before and after the impact.
float fall_odds_when_arm_turned_back(float before, float after) {
  if (before >= 120 || after >= 150) return 0.05f;
  if (before < 60) {
    if (after >= 85) return 7.9282f;
    return before < 25 ? 0.01f : 2.7893f;
  }
  // From here on, `before` is at least 60 and below 120.
  if (after >= 70) return before < 80 ? 2.0317f : 0.0102f;
  if (before >= 90) return 3.5f;
  return after < 20 ? 0.01f : 1.8641f;
}
float fall_odds_when_arm_turned_over(float before, float after) {
  if (after < 25 || after >= 90) return 0.01f;
  if (before < 60) return 1.2106f;
  if (before >= 90) return before < 110 ? 3.8264f : 0.01f;
  return after < 55 ? 2.6633f : 2.3947f;
}
float fall_odds_when_arm_did_not_turn(float before, float after) {
  if (before >= 100 || after >= 90) return 0.01f;
  if (before >= 15 && after >= 45) return 11.6429f;
  if (before < 15 && after >= 28) return 0.01f;
  if (before >= 15 && before < 30 && after >= 28 && after < 45) return 0.838f;
  if (std::fmax(before, after) < 15) return 0.01f;
  if (before <= 30 && after <= 28) return 0.0762f;
  // By now, `before` is at least 30 and `after` is below 45, as the other angles have returned
  // above. For example, 20 and 30 gave 0.838, while 70 and 30 get 14.4647 below.
  if (before <= 60) return after >= 20 ? 2.538f : 0.4325f;
  return after >= 20 ? 14.4647f : 2.5291f;
}

struct FallPrior {
  FallKind kind;
  float odds;
};
FallPrior select_fall_prior(const FallImpactRecord& impact) {
  const float a = impact.tilt_before, b = impact.tilt_after, before = impact.max_before,
              after = impact.max_after;
  // A change of sign is not enough, since one of the tilts must also reach 55 degrees. Tilts of
  // -60 and 10 match here, 10 and -60 match the next condition, but -30 and 30 match neither.
  if ((a <= -55 && b >= 0) || (a <= 0 && b >= 55))
    return {kArmReturnsToFirstDirection, fall_odds_when_arm_turned_back(before, after)};
  if ((a >= 55 && b <= 0) || (a >= 0 && b <= -55))
    return {kArmReversesDirection, fall_odds_when_arm_turned_over(before, after)};
  return {kArmKeepsDirection, fall_odds_when_arm_did_not_turn(before, after)};
}

// Returns whether the arm turned, moved violently, and stopped on the ground.
bool has_hit_ground(const FallImpactRecord& impact) {
  const float fast = impact.fast_stop, stop = impact.stop;
  const float min_tilt = impact.operatingMode == kCyclingMode ? 15 : 20;
  // Moderate unrest, from 45 to below 100, needs a stronger stop: with an unrest of 60, stops of
  // -9 and -10 are rejected, because neither reaches -11.
  return stop < -3.5f && impact.unrest >= 45 && impact.turning >= 1500 && impact.axis_tilt >= min_tilt &&
         std::fabs(impact.axis_turn) < 180 && impact.tilt_at_impact < 60 && (fast < -5.6f || fast > stop) &&
         (impact.unrest >= 100 || std::fmin(fast, stop) <= -11);
}

// Returns whether the jolts differ from each other. Many equal jolts come from clapping, hammering or chopping.
bool has_irregular_jolts(const FallImpactRecord& impact) {
  // One sign of irregularity is enough. Jolts are regular only if all four comparisons fail.
  return impact.spread <= 171 || impact.rhythm >= 0.15f || impact.evenness >= 0.47f || impact.jolts <= 140;
}
}  // namespace

void QVRHMXFallDetector::detect(FallImpactRecord& impact) {
  const auto [kind, prior] = select_fall_prior(impact);
  impact.score = fall_likelihood(kind, prior, impact);
  const bool is_fall = impact.score >= settings_.class_thresholds[kind];
  const bool is_near = !is_fall && is_near_fall(impact, kind, prior);
  const bool fell = has_hit_ground(impact), is_single = has_irregular_jolts(impact);
  const bool is_right_kind = impact.operatingMode != kCyclingMode || is_bicycle_fall(impact);

  // Kinds start at 0 because they index the thresholds, but the class in the record starts at 1.
  impact.orientationClass = static_cast<u8>(kind + 1);
  impact.isFall = is_fall && fell && is_single && is_right_kind;
  impact.isNearFall = is_near && fell && is_single && is_right_kind;
  // kNotClassified depends on `is_fall` alone, so a near fall is reported with this reason too.
  const u64 reason = (is_fall ? kNoReason : kNotClassified) | (fell ? kNoReason : kNotOnGround) |
                     (is_single ? kNoReason : kRegularJolts) | (is_right_kind ? kNoReason : kNotFromBicycle);
  if (!reason) return;
  const u64 time = impact.impactTimestamp;
  QVR_LOG("QVRHMXFallDetector::detect cancel reason, impact: %llu, operatingMode: %d, reason: 0x%llx ", time,
          impact.operatingMode, reason);
  reporter_.sendStatus(time, impact.operatingMode, reason);
}

bool QVRHMXFallDetector::is_near_fall(const FallImpactRecord& impact, FallKind kind, float prior) const {
  // One row for each kind, in the order of the classifier's features: peaks of x, y and z, jerk,
  // stop, unrest. In the second row, a y ratio of 1.2 is raised to the tenth power and counts as
  // about 6.2.
  constexpr FallFeatureWeights kWeights[] = {
      {1, 0.1f, 0.1f, 0.2f, 1, 1}, {1, 10, 0.6f, 0.4f, 1, 1}, {1, 0.3f, 10, 0.1f, 1, 1}};
  return impact.peakMagnitude() >= settings_.nearFallPeakMinimum &&
         fall_likelihood(kind, prior, impact, &kWeights[kind]) >= settings_.class_thresholds[kind];
}

// Returns whether the impact was a fall from a bicycle. In this case, the handlebar shakes the hands until the rider
// lets go of it.
bool QVRHMXFallDetector::is_bicycle_fall(const FallImpactRecord& impact) const {
  const float y = impact.fast[1].peak(), z = impact.fast[2].peak();
  if (y <= settings_.cyclingYPeak || impact.fastest_turn < 25) return false;
  // One large spread suffices. A spread that is NaN counts as too small, which a plain `<=` would
  // not achieve.
  if (!(impact.down_spread > settings_.cycling_down_spread) &&
      !(impact.arm_spread > settings_.cycling_arm_spread))
    return false;
  if (y > 10 && z < 19 && impact.sideways_turn > 0.55f && impact.down_spread < 0.15f) return false;
  return std::fmin(impact.fast_stop, impact.stop) < -5.5f;
}
