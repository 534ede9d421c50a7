#include "sense/skin_contact/episodes/pimbo.h"

#include <algorithm>

#include "common/numeric.h"
#include "sense/heart_rate/results/result.h"

bool StillnessTrigger::step(const PimboMotion& motion, u32 rate, bool is_active,
                            const PimboStillnessSettings& settings) {
  constexpr u16 kRateChanged = 1;
  record_ = {.motion = motion.variance.value_or(0), .source = rate_ && rate != rate_ ? kRateChanged : u16{0}};
  const bool begins = evaluate_window(motion, rate, is_active, settings);
  record_.still_windows = still_windows_;
  record_.begins = begins;
  return begins;
}

void StillnessTrigger::begin_window() {
  frames_ = 0;
  variance_ = {};
}

// Returns the largest variance of an axis, including this frame.
u32 StillnessTrigger::update_variance(const PimboMotion& motion) {
  if (motion.variance) return *motion.variance;
  if (motion.acceleration) variance_.add(*motion.acceleration);
  return float_to_uq_sat(24, variance_.max_axis_variance(kPimboVarianceCorrection));
}

bool StillnessTrigger::evaluate_window(const PimboMotion& motion, u32 rate, bool is_active,
                                       const PimboStillnessSettings& settings) {
  const bool has_variance = motion.variance.has_value();
  if (is_active != was_active_ || has_variance != had_variance_) begin_window();
  was_active_ = is_active;
  had_variance_ = has_variance;
  if (rate_ && rate != rate_) {
    hold_off_ = (hold_off_ * rate + rate_ / 2) / rate_;
    begin_window();
  }
  rate_ = rate;
  if (!is_active && hold_off_) {
    record_.frames = static_cast<u16>(--hold_off_);
    return false;
  }
  record_.frames = ++frames_;
  record_.motion = update_variance(motion);
  if (2 * frames_ < 5 * rate) return false;

  record_.is_evaluated = true;
  const bool is_still = record_.motion < settings.threshold;
  const u64 window = 5 * u64{rate} / 2;
  begin_window();
  if (is_active) {
    if (!is_still) hold_off_ = window * settings.hold_off_after_motion;
    return false;
  }
  still_windows_ = is_still ? still_windows_ + 1 : 0;
  if (still_windows_ < settings.windows) return false;
  still_windows_ = 0;
  hold_off_ = window * settings.hold_off;
  return true;
}

bool HeartRateTrigger::step(u64 time, bool is_hit, const PimboHeartRateSettings& settings) {
  const u32 window = std::max<u32>(settings.results, 1);
  if (window_ && window != window_) pimbo_hr_ring_reset();
  window_ = window;
  const u64 interval = time - last_time_;
  if (last_time_ && !continues_previous_result(interval)) {
    pimbo_hr_ring_reset();
    return false;
  }
  last_time_ = time;
  count_ += is_hit;
  count_ -= hits_[next_];
  hits_[next_] = is_hit;
  if (++next_ >= window) {
    next_ = 0;
    is_full_ = true;
  }
  if (!is_full_ || count_ < settings.heart_rate_count_beyond_limit) return false;
  pimbo_hr_ring_reset();
  return true;
}
