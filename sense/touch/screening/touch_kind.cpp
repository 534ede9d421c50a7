#include "sense/touch/screening/touch_kind.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {
constexpr u32 kMillisecondsPerSecond = 1000;
constexpr u8 kMinLargeContacts = 3, kTouchKindCount = 3;

using TransitionMatrix = float[kTouchKindCount][kTouchKindCount];
constexpr TransitionMatrix kDefaultTransitions = {
    {0.9f, 0.0999f, 0.0001f}, {0.01f, 0.9f, 0.09f}, {0.0001f, 0.0099f, 0.99f}};
constexpr TransitionMatrix kTransitionsWhileUncertain = {
    {0.9f, 0.0999f, 0.0001f}, {0.0001f, 0.9998f, 0.0001f}, {0.0001f, 0.0099f, 0.99f}};
constexpr TransitionMatrix kTransitionsWhileCovered = {
    {0.9f, 0.0999f, 0.0001f}, {0.01f, 0.9f, 0.09f}, {1e-15f, 1e-15f, 1}};
constexpr TransitionMatrix kTransitionsWhileTouched = {
    {0.9f, 0.0999f, 0.0001f}, {0.8f, 0.1f, 0.1f}, {0.8f, 0.1f, 0.1f}};

// Returns how likely a motion is for this kind of touch.
float tulvo_class_likelihood(s32 motion, u32 kind) {
  constexpr s32 kMotions[] = {60, 120, 180, 240, 300, 600, 900, 1200, 1500, 2000};
  constexpr float kLikelihoods[][std::size(kMotions) + 1] = {
      {0.72f, 0.24f, 0.04f},
      {0.510633f, 0.246477f, 0.132462f, 0.060979f, 0.01896f, 0.020753f, 0.00538f, 0.002818f, 0.001281f,
       0.000256f, 0.00001f}};
  if (kind == 0) return motion == 0;
  if (motion > 1'000'000'000) return 0;
  return kLikelihoods[kind - 1][std::ranges::lower_bound(kMotions, motion) - std::begin(kMotions)];
}

void count_down(s16& countdown) { countdown = static_cast<s16>(std::max(countdown - 1, 0)); }
}  // namespace

void TouchKindEstimator::tulvo_class_estimate_reset(TouchKindEstimate& estimate) {
  estimate.previous[0] = estimate.probabilities[0] = 1;
  estimate.countdown_a = estimate.countdown_b = estimate.chosen = 0;
  estimate.confidence = 1;
}

s32 TouchKindEstimator::tulvo_long_hold_time() const {
  constexpr s32 kTouchedInside = 200;
  return largest_mean_ <= kTouchedInside && is_released_ ? motion_ : 0;
}

bool TouchKindEstimator::tulvo_orientation_uncertain(const TouchKindEstimate& estimate) const {
  return estimate.chosen == 1 ||
         (estimate.chosen == 0 && (estimate.confidence < 0.5f || tulvo_long_hold_time() > 17));
}

void TouchKindEstimator::step(s32 motion, u8 forced, TouchKindEstimate& estimate) const {
  const bool is_touched = large_contacts_ >= kMinLargeContacts;
  const TransitionMatrix* change = &kDefaultTransitions;
  if (is_touched)
    change = &kTransitionsWhileTouched;
  else if (estimate.countdown_a > 0)
    change = &kTransitionsWhileCovered;
  else if (estimate.countdown_b > 0)
    change = &kTransitionsWhileUncertain;
  float sum = 0;
  std::ranges::copy(estimate.probabilities, estimate.previous);
  for (u32 kind = 0; kind < kTouchKindCount; ++kind) {
    float probability = 0;
    for (u32 before = 0; before < kTouchKindCount; ++before)
      probability += (*change)[before][kind] * estimate.previous[before];
    estimate.probabilities[kind] = probability * tulvo_class_likelihood(motion, kind);
    sum += estimate.probabilities[kind];
  }
  if (sum > 0)
    for (float& probability : estimate.probabilities) probability /= sum;
  if (is_touched) {
    estimate.countdown_a = estimate.countdown_b = 0;
  } else {
    const bool is_covered =
        estimate.probabilities[2] > 0.8f && tulvo_class_likelihood(motion, 2) > (motion ? 0.0f : 1.0f);
    if (is_covered)
      estimate.countdown_a = 25;
    else
      count_down(estimate.countdown_a);
    if (estimate.probabilities[1] > 0.85f && !estimate.countdown_b)
      estimate.countdown_b = 10;
    else
      count_down(estimate.countdown_b);
  }
  if (forced < kTouchKindCount)
    for (u32 kind = 0; kind < kTouchKindCount; ++kind) estimate.probabilities[kind] = kind == forced;
}

static void update_chosen_kind(TouchKindEstimate& estimate) {
  constexpr float kClearly = 0.3f;
  const float* const probabilities = estimate.probabilities;
  const s16 best =
      static_cast<s16>(std::max_element(probabilities, probabilities + kTouchKindCount) - probabilities);
  const u32 chosen = std::min<u32>(static_cast<u16>(estimate.chosen), kTouchKindCount - 1);
  if (best != estimate.chosen && probabilities[best] - probabilities[chosen] >= kClearly) {
    estimate.chosen = best;
    estimate.confidence = probabilities[best];
  } else {
    estimate.confidence = chosen == 1 && best == 2 ? 1 - probabilities[1] : probabilities[chosen];
  }
}

void TouchKindEstimator::update(const ScreeningFrame& frame, u8 forced, ScreeningRecord& record) {
  constexpr u32 kLongAgo = 21 * kMillisecondsPerSecond, kShortInterval = 50;
  constexpr s32 kNoise = 24, kNoiseIfHand = 12, kByFinger = 60;
  if (!previous_second_ || second_ - previous_second_ >= kMillisecondsPerSecond)
    motion_ = largest_mean_ = large_contacts_ = 0;
  previous_second_ = second_;
  if (!second_ || frame.now() - second_ >= kMillisecondsPerSecond)
    second_ = frame.now() / kMillisecondsPerSecond * kMillisecondsPerSecond;

  const s32 motion =
      std::abs(record.activity - (frame.interval() < kShortInterval ? record.previous_activity : 0));
  const bool is_by_finger = motion < kByFinger && frame.figures.largest_inside > 400;
  if (motion >= (frame.may_contain_hand ? kNoiseIfHand : kNoise) && !is_by_finger) motion_ += motion;
  largest_mean_ = std::max(largest_mean_, frame.figures.mean_inside);
  large_contacts_ = static_cast<u8>(std::min(large_contacts_ + frame.figures.has_large_contact, 255));
  is_released_ = frame.is_released;

  TouchKindEstimate& estimate = record.estimate;
  const u32 passed = previous_second_ ? second_ - previous_second_ : kMillisecondsPerSecond;
  if (passed >= kLongAgo)
    tulvo_class_estimate_reset(estimate);
  else
    for (u32 steps = passed / kMillisecondsPerSecond; steps; --steps)
      step(steps == 1 ? tulvo_long_hold_time() : 0, forced, estimate);
  update_chosen_kind(estimate);
}
