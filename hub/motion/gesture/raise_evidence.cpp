#include "hub/motion/gesture/raise_evidence.h"

bool raisePlausible(const GestureSignals& s, const GestureDetectorState& m, const GestureLimits& limits) {
  const Vector3 recent = s.recent;
  const bool has_evidence = m.evidence > 0;
  const float upper = limits.x_upper + (has_evidence ? 0.1f : 0);
  const bool fits_x =
      s.abs_x < limits.x_limit || (s.abs_x < upper && (s.pitch < 45 || s.roll_pitch < limits.roll_pitch));
  const bool fits_y = recent.y > -1.25f && (s.wrist_turned || recent.y <= limits.y_limit);
  if (!fits_x || !fits_y) return false;
  if (recent.z + s.long_mean.z < 0.05f && (recent.z < 0.05f || s.rate.z < 0.5f)) return true;

  // The following conditions are for a watch whose face points down, as when the wearer lies on the back and looks up
  // at it.
  const float rise = s.pitch - m.posture.pitch;
  if (s.pitch <= (recent.z < 0 && s.long_variance.z > 0.8f ? 45 : 70)) return false;
  if (m.state != GestureState::held && !has_evidence && rise <= limits.rise_needed) return false;
  if (recent.z >= ((has_evidence || rise > 180) && s.pitch > 140 ? 1.1f : 0.925f)) return false;
  return rise > 180 || recent.x < (s.pitch > 140 ? 0.275f : 0.4f);
}

WristRaiseEvidence::Result WristRaiseEvidence::classify_movement() {
  const auto fail = [&] {
    m_.level_since = 0;
    m_.decrease_evidence();
    return kNotRaising;
  };
  if (!passes_preconditions() || !matches_posture()) return fail();
  late_ = has_recent_raise_start() && is_raise_continued();
  update_settled_axes();
  const bool begins = m_.evidence == 0 || (recent_.x <= -0.5f && s_.outward_rate >= 2.75f);
  if (m_.state != GestureState::held && !late_ && begins && !can_begin_raise()) return fail();
  if (s_.abs_x <= 0.4f && s_.pitch > 5 && !m_.level_since) m_.level_since = s_.time;
  if (m_.state == GestureState::held) return kNotRaising;
  if (m_.evidence == 0 && !has_recent_raise_start() && needs_more_samples()) return kWait;

  measure_wrist_rise();
  if (!late_ && (is_steady_raise() || is_quick_raise())) return kClassified;
  if (m_.evidence == 0)
    start_raise();
  else
    update_evidence();
  return kClassified;
}

bool WristRaiseEvidence::passes_preconditions() const {
  const float least = m_.evidence == 0 && !s_.wrist_turned ? -25 : -35;
  return raisePlausible(s_, m_, limits_) && m_.posture.is_valid() &&
         m_.posture.kind != ArmPosture::kUnknown && s_.pitch > least && s_.pitch < 170;
}

bool WristRaiseEvidence::matches_posture() const {
  if (s_.wrist_turned) return true;
  const ArmPosture::Class kind = m_.posture.kind;
  const float p = s_.pitch, rise = p - m_.posture.pitch;
  if (kind == ArmPosture::kHanging || m_.posture.is_roughly_level()) {
    const bool has_dropped = kind == ArmPosture::kNotTilted && start_.z > -0.4f && s_.y_drop > 0.7f;
    const bool is_low = rise <= limits_.rise_needed_low && p <= -10;
    float most = 0.15f;
    if (kind != ArmPosture::kSlightlyTilted) {
      if (has_dropped)
        most = rise > 70 ? 0.25f : 0.1f;
      else if (is_low)
        most = 0.05f;
    }
    if (recent_.y > most || (rise <= limits_.rise_needed_low && s_.magnitude_variance >= 0.4f)) return false;
    const bool leans = recent_.y < -0.5f || (p > 5 && s_.magnitude_variance < 0.4f);
    if (m_.face_up && !(rise > 20 && leans)) return false;
  }
  const bool swings_out = start_.x - recent_.x > 0.5f && recent_.x < -0.35f;
  return !swings_out || recent_.y < (start_.x <= 0.5f ? 0.6f * recent_.x : -0.275f);
}

// Returns whether a raise has begun recently that has not been confirmed yet.
bool WristRaiseEvidence::has_recent_raise_start() const {
  const ArmPosture& posture = m_.posture;
  return m_.evidence == 0 && posture.raise_began && s_.time - posture.raise_began < 1'750'000 &&
         posture.raise_began > posture.raise_confirmed;
}

bool WristRaiseEvidence::is_raise_continued() const {
  const Vector3 began = m_.posture.start_recent;
  const float y = began.y - recent_.y, x = std::fabs(began.x) - s_.abs_x;
  return (y > 0.1f && (x > -0.25f || y + x > 0.05f)) || (x > 0.1f && y > -0.05f);
}

// Determines for each axis whether the direction of gravity has stopped changing, as it does at the end of a raise.
void WristRaiseEvidence::update_settled_axes() {
  constexpr float kFast = 2.75f;
  const ArmPosture::Class kind = m_.posture.kind;
  small_change_ = std::fabs(s_.pitch_change) < 10;
  const float most = (m_.posture.is_roughly_level() ? 10 : 20) + (s_.pitch > limits_.raised_pitch ? 5 : 0);
  if (s_.rate_spread > kFast * most) return;

  const bool swings_over = kind < ArmPosture::kSlightlyTilted && start_.x * recent_.x < 0 &&
                           std::fabs(start_.x - recent_.x) > 0.7f && s_.outward_rate > kFast;
  const float excess = s_.abs_x - 0.5f;
  x_fits_ = !swings_over && !(recent_.x < -0.5f && s_.outward_rate > 1) &&
            (excess <= 0 || s_.outward_rate < 1 - excess);
  y_fits_ = s_.rate.y < kFast - 2.5f * recent_.y + (m_.evidence > 0 && small_change_ ? 1 : 0);
  const Vector3 variance = s_.long_variance;
  const bool turns_over = recent_.z > 0 && s_.pitch > 60 && recent_.x < 0.275f &&
                          std::max(variance.y, variance.z) > 2.5f * variance.x;
  z_fits_ = s_.rate.z < kFast - 2.5f * (turns_over ? recent_.y : recent_.z);
}

bool WristRaiseEvidence::can_begin_raise() const {
  const bool was_lowered = m_.saved.kind == ArmPosture::kHanging && s_.time - m_.saved.lowered < 1'500'000;
  if (was_lowered && (s_.abs_x > 0.7f || !x_fits_)) return false;
  if (start_.y < -0.275f && m_.posture.kind != ArmPosture::kHanging && !m_.posture.is_roughly_level())
    return false;
  return s_.rate_rest < 3.5f && s_.rate_most < 5.5f && x_fits_ && y_fits_ && z_fits_ && matches_raise_shape();
}

bool WristRaiseEvidence::matches_raise_shape() const {
  const ArmPosture::Class kind = m_.posture.kind;
  const float levelled = std::fabs(start_.x) - s_.abs_x;
  const bool is_balanced = kind != ArmPosture::kRaisedForearm && levelled + s_.y_drop > limits_.shape_balance;
  if (levelled <= 0.25f && !(m_.posture.is_roughly_level() && levelled > -0.275f) && !is_balanced)
    return false;

  if (s_.wrist_turned || (s_.y_drop > 0.5f && start_.y - recent_.y > limits_.shape_balance)) return true;
  if (m_.posture.is_roughly_level())
    return s_.y_drop > limits_.shape_balance ||
           (start_.y < -0.275f && s_.y_drop > limits_.shape_balance / 2 &&
            recent_.z - start_.z > limits_.shape_balance);
  const bool is_along = kind == ArmPosture::kRaisedForearm;
  return s_.pitch_variance > 180 &&
         (is_balanced || (is_along && s_.y_drop > limits_.shape_slack) ||
          (is_along && std::fabs(recent_.y) < 0.275f && s_.long_variance.y < 0.05f));
}

// Returns whether more samples are needed for a decision: shortly after the maximum of y, the arm is still moving.
bool WristRaiseEvidence::needs_more_samples() {
  const u32 n = s_.gravity.count();
  u32 peak = s_.peak_index;
  if (s_.long_variance.y < 0.1f && n >= 40 && peak < (n + 1) / 2) {
    const u32 later = s_.gravity.argMax(1, peak + 10);
    if (s_.peak_y - s_.gravity.at(later).y <= 0.05f) peak = later;
  }
  if (n - peak > 24) return false;
  m_.recent_peak = true;
  return n - peak < 20 || s_.pitch_change < -10 || s_.pitch_change > 40;
}

void WristRaiseEvidence::measure_wrist_rise() {
  const auto& pitches = s_.pitches.values();
  const u32 n = pitches.count();
  ArmPosture& posture = m_.posture;
  quarter_ = n / 4;
  mean_ = pitches.meanRange(n - quarter_, quarter_);
  variance_ = pitches.meanSquaredDeviation(n - quarter_, quarter_, mean_);
  steady_ = variance_ < 2;
  if (late_) {
    posture = m_.saved;
    rise_ = peak_rise_ = s_.pitch - posture.raise_pitch;
    return;
  }

  const auto later_of = [&](u32 a, u32 b, float sign) {
    return sign * pitches.at(b) >= sign * pitches.at(a) ? b : a;
  };
  u32 highest = 0, lowest = 0;
  for (u32 i = 1; i < n; ++i) {
    highest = later_of(highest, i, 1);
    lowest = later_of(lowest, i, -1);
  }
  if (highest < lowest && lowest + 1 < n) {
    highest = lowest + 1;
    for (u32 i = highest + 1; i < n; ++i) highest = later_of(highest, i, 1);
  }

  float reference = pitches.at(lowest);
  if (posture.pitch > std::max(posture.raise_pitch + limits_.pitch_margin, -30.f)) {
    reference = (posture.pitch + reference) / 2;
    if (m_.face_up || posture.kind == ArmPosture::kNotTilted)
      reference = 0.85f * posture.pitch + 0.15f * reference;
  }
  const bool was_low_long = lowest < 5 || (s_.pitch > limits_.raised_pitch && s_.abs_x < 0.275f);
  const bool is_slow =
      m_.evidence > 0 && s_.time - posture.raise_began > 600'000 && (small_change_ || mean_ > -25);
  posture.raise_pitch = is_slow && posture.pitch < reference && was_low_long ? posture.pitch : reference;
  rise_ = s_.pitch - posture.raise_pitch;
  fall_ = s_.pitch - pitches.at(highest);
  peak_rise_ = pitches.at(highest) - posture.raise_pitch;
  age_ = n - highest;
}

void WristRaiseEvidence::increase_evidence() {
  if (m_.evidence == 0) m_.snapshot(s_.time, recent_, true);
  ++m_.evidence;
  steady_ = true;
}

bool WristRaiseEvidence::is_steady_raise() {
  if (!steady_) return false;
  ArmPosture& posture = m_.posture;
  if (m_.partly_up && rise_ < posture.rise_threshold)
    posture.rise_threshold = std::min(posture.rise_threshold, limits_.rise_cap);
  const bool is_arm_up = s_.pitch > 15 || s_.pitch - posture.pitch > 30;
  if (!m_.face_up || s_.abs_x >= 0.275f || recent_.y >= 0 || !is_arm_up) return false;
  increase_evidence();
  return true;
}

bool WristRaiseEvidence::is_quick_raise() {
  const bool is_along = m_.posture.kind == ArmPosture::kRaisedForearm;
  const bool allows_more = (is_along || peak_rise_ > 50) && m_.evidence < 5;
  const Vector3 rate{std::fabs(s_.rate.x), std::fabs(s_.rate.y), 0};
  const bool has_settled =
      small_change_ || (s_.recent_variance.x + s_.recent_variance.y < 0.05f && rate.x < 0.825f &&
                        rate.y < 1.375f && std::fabs(s_.pitch_change) < 50);
  if (variance_ >= (allows_more ? 49 : 9) && !(s_.wrist_turned && has_settled)) return false;

  const float moved =
      (start_.y - recent_.y) + std::fabs(start_.z - recent_.z) + (std::fabs(start_.x) - s_.abs_x);
  const bool is_facing_up =
      s_.wrist_turned || s_.abs_x + recent_.y < 0.3f || recent_.y < (is_along ? 0.35f : 0.25f);
  if ((rise_ <= 70 && moved <= 0.75f) || !is_facing_up) return false;
  increase_evidence();
  return true;
}

void WristRaiseEvidence::start_raise() {
  if (peak_rise_ < m_.posture.rise_threshold || rise_ <= limits_.rise_cap) return;
  if (late_ && s_.abs_x >= limits_.x_upper) return;
  const float turned = std::max(std::fabs(start_.x - recent_.x), std::fabs(start_.z - recent_.z));
  if (m_.posture.kind == ArmPosture::kHanging && turned <= limits_.shape_balance) return;
  const bool is_there = (variance_ >= 2 && age_ < quarter_) ||
                        (steady_ && (s_.wrist_turned || s_.pitch > -10)) ||
                        (mean_ > limits_.pitch_margin && variance_ < (mean_ > 60 ? 35 : 25));
  if (!late_ && !is_there) return;
  if (!late_) m_.snapshot(s_.time, recent_, true);
  m_.evidence = 1;
}

void WristRaiseEvidence::update_evidence() {
  const bool is_raised = m_.state == GestureState::raised;
  const float threshold = m_.posture.rise_threshold;
  if ((peak_rise_ < threshold && !is_raised) || rise_ <= threshold - (is_raised ? 10 : 5) ||
      is_excluded_movement() || is_arm_lowered_again()) {
    m_.decrease_evidence();
    return;
  }
  if (!is_ambiguous()) {
    ++m_.evidence;
    return;
  }
  const u64 max_latency = m_.posture.kind == ArmPosture::kRaisedForearm ? 3'000'000 : 1'000'000;
  if (variance_ > 25 && s_.time - m_.posture.raise_began > max_latency) m_.decrease_evidence();
}

bool WristRaiseEvidence::is_excluded_movement() const {
  if (s_.wrist_turned || !(m_.posture.kind == ArmPosture::kHanging || m_.posture.is_roughly_level()))
    return false;
  return (recent_.y >= 0.2f && !(rise_ > 70 && recent_.y < 0.25f)) ||
         (s_.abs_x >= limits_.x_upper && recent_.y + s_.abs_x >= 0.05f && recent_.z <= -0.5f);
}

bool WristRaiseEvidence::is_arm_lowered_again() const {
  return fall_ <= (s_.rate_spread > 11 ? -40 : -10) && -100 * fall_ >= 500 * static_cast<float>(age_);
}

// Returns whether the movement is still too unclear to count as a raise. Later samples may change that.
bool WristRaiseEvidence::is_ambiguous() const {
  const bool is_along = m_.posture.kind == ArmPosture::kRaisedForearm;
  const float p = s_.pitch, outwards = recent_.y + s_.abs_x;
  const bool is_low =
      p <= limits_.pitch_margin || rise_ <= limits_.rise_needed || (!small_change_ && s_.outward_rate >= 1);
  if (is_low && is_along && s_.magnitude_variance > 0.6f && s_.abs_x > limits_.x_limit) return true;

  const bool is_clear = rise_ > limits_.rise_needed && s_.abs_x < 0.35f && outwards <= -0.05f && p > 30;
  const int calm = (is_along ? 4 : 1) + (is_clear ? 8 : 0) + (small_change_ ? 1 : 0);
  if (s_.rate_spread > 11 * static_cast<float>(calm)) return true;
  if (!m_.posture.is_roughly_level() && outwards > 0.275f && recent_.y > 0.275f) return true;
  if (s_.abs_x > 0.275f && s_.outward_rate > 2.75f) return true;
  if (s_.rate_most > 5.5f && p < limits_.pitch_margin) return true;
  if ((recent_.y > 0.25f && !small_change_) || !y_fits_ || !z_fits_ || s_.abs_x > limits_.x_upper)
    return true;

  const float max_x = is_along ? limits_.x_limit + (is_low ? 0 : 0.1f) : limits_.x_upper - 0.1f;
  const float max_variance = !is_low && p > 60 ? 40 : 25;
  const bool droops = s_.droop - s_.abs_x >= 0.25f && recent_.z < recent_.y;
  return s_.abs_x > max_x && variance_ > max_variance && !droops;
}
