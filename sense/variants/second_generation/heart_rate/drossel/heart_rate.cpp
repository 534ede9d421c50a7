#include "sense/variants/second_generation/heart_rate/drossel/heart_rate.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "sense/variants/second_generation/heart_rate/drossel/variability.h"

namespace {
constexpr float kMinQualityScore = -0.22f;

// Returns whether the heartbeat is irregular. `score` combines all signs of that; its limit is lower for very low and
// very high heart rates. Heart rates from 40 to 100 never count as irregular.
bool is_heartbeat_irregular(u32 heart_rate, float score) {
  return (heart_rate < 40 && score > 0.4f) || (heart_rate >= 101 && score > 0.7f) ||
         (heart_rate >= 121 && score > 0.5f);
}
}  // namespace

void DrosselHeartRate::drossel_state_reset() {
  state_ = {};
  restart_detector();
}

void DrosselHeartRate::restart_detector() {
  std::construct_at(&detector_, tables_);
  motion_count_ = 0;
  min_motion_ = VarianceTracker::kMaxRestMotion;
}

void DrosselHeartRate::restart(const DrosselFilterTables& tables) {
  tables_ = tables;
  timestamps_.restart = 0;
}

void DrosselHeartRate::restart_if_due() {
  const u64 pause = current_.time - std::exchange(timestamps_.last_frame, current_.time);
  if (timestamps_.restart && pause <= 300 * sensing_second) return;
  timestamps_.restart = current_.time;
  restart_detector();
}

u32 DrosselHeartRate::add(const DrosselFrame& frame) {
  const u32 jump = static_cast<u16>(frame.number - current_.number);
  const u32 missing = state_.has_last && jump ? std::min(jump - 1, kFramesPerSecond) : 0;
  state_.bins.add_invalid_samples(0, frame.is_saturated + (current_.is_saturated ? missing : 0));
  result_.reset();
  has_new_bins_ = false;
  half_second_flags_ = 0;
  DrosselFrame last = std::exchange(current_, frame);
  const auto repeat = [&] {
    state_.bins.add_missing_sample();
    current_.lit = last.lit;
    current_.dark = last.dark;
    std::ranges::copy(last.motion, current_.motion);
    process_current_frame();
  };
  for (u32 i = 0; i < missing; ++i) repeat();
  if (frame.is_bad) {
    repeat();
  } else {
    current_ = frame;
    process_current_frame();
  }
  state_.has_last = true;
  return missing;
}

// Advances by one frame with the values in `current_`.
void DrosselHeartRate::process_current_frame() {
  has_new_bins_ |= state_.bins.count_frame(kFramesPerSecond);
  restart_if_due();
  // Inverted, since blood absorbs light: rises with each pulse.
  const float light = 0.5f * (current_.dark - current_.lit);
  const auto& motion = current_.motion;
  flags_ =
      detector_.drossel_detect(light, current_.has_motion_variance ? motion[0] : std::ranges::max(motion));

  constexpr u32 kWearInterval = 20;
  has_updated_watch_worn_score_ = current_.has_motion_variance && ++wear_frames_ % kWearInterval == 0;
  if (has_updated_watch_worn_score_) wear_.push(motion[1]);

  state_.has_new_beats |= (flags_ & DrosselBeatDetector::kNewBeats) != 0;
  if (flags_ & VarianceTracker::kHalfSecondEnded) {
    if (!(half_second_flags_ & VarianceTracker::kLongWindowClosed)) half_second_flags_ = flags_;
    update_motion();
  }
  state_.quality.add(light, 0.5f * current_.dark);
  if (flags_ & VarianceTracker::kWindowClosed) result_ = make_result();
}

void DrosselHeartRate::update_motion() {
  const float motion = detector_.tracker().motion();
  if (motion >= VarianceTracker::kMaxRestMotion) ++motion_count_;
  if (motion > min_motion_) return;
  min_motion_ = motion;
  const BeatIntervals& intervals = detector_.intervals();
  const bool has_two = intervals[1] > 0;
  if (!has_two || (state_.variability && !state_.has_new_beats)) return;
  state_.variability = beat_variability(intervals);
  state_.has_new_beats = false;
}

ArbiterResult DrosselHeartRate::make_result() {
  constexpr u8 kMinConfidence = 154;
  const VarianceTracker& tracker = detector_.tracker();
  ArbiterResult result = result_for_window({.tracker = tracker,
                                            .tracker_flags = flags_,
                                            .latest = detector_.estimate(),
                                            .start = start_,
                                            .end = current_.time,
                                            .sample_flags = state_.bins.flags(),
                                            .is_strong = state_.quality.is_strong(),
                                            .motion_count = std::exchange(motion_count_, u8{0}),
                                            .wear_score = wear_.value(),
                                            .min_confidence = kMinConfidence});
  if (detector_.quality().score <= kMinQualityScore) result.flags |= ArbiterResult::kUnreliableBeats;
  if (is_heartbeat_irregular(tracker.best().heart_rate, detector_.irregularity_score()))
    result.flags |= ArbiterResult::kIrregular;
  result.variability = static_cast<u16>(std::min(state_.variability, 65535.f));
  min_motion_ = VarianceTracker::kMaxRestMotion;
  return result;
}
