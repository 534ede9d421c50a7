#include "hub/motion/elevation/pressure_smoother.h"

namespace {
constexpr float kOutputInterval = 1.0f / 3;  // seconds between two values
constexpr float kTimeConstant = 1.5915495f;

float seconds(u64 microseconds) { return static_cast<float>(microseconds) * 1e-6f; }
}  // namespace

bool QVRPressureSmoother::add(float pressure, u64 time) {
  constexpr float kDefault = 0.04f, kSlow = 0.08f;
  const float interval = last_sample_ ? seconds(time - last_sample_) : kDefault;
  bool is_new = false;
  if (interval < kSlow)
    is_new = add_high_rate_sample(pressure, time);
  else if (fast_ != State::idle)
    stop_fast_mode();
  // The low-pass filter needs the interval, which is unknown at the first sample.
  if (fast_ != State::running && last_sample_) is_new = add_low_rate_sample(pressure, time, interval);
  if (last_sample_) intervals_.push(time - last_sample_);
  last_sample_ = time;
  return is_new;
}

void QVRPressureSmoother::stop_fast_mode() {
  fast_ = State::idle;
  window_.clear();
  last_three_.clear();
  since_output_ = 0;
  parameters_ = {};
}

bool QVRPressureSmoother::add_high_rate_sample(float pressure, u64 time) {
  constexpr u32 kNewest = 22;
  if (!window_.count()) {
    first_sample_ = time;
    fast_ = State::filling;
  }
  last_three_.push(pressure);
  if (parameters_.uses_medians) {
    QVRRingBuffer<float, 3> three = last_three_;
    pressure = QVR_ring_median(three);
  }
  window_.push(pressure);
  if (++since_output_ < kWindowDuration || !window_.is_full()) return false;

  if (fast_ == State::filling) update_parameters(time);
  filters_ = false;
  since_output_ -= parameters_.step;
  last_output_ = time;
  newest_ = {.pressure = window_.mean(kWindowDuration - parameters_.taps, kWindowDuration),
             .range = window_.maxFrom(kWindowDuration - kNewest) - window_.minFrom(kWindowDuration - kNewest),
             .time = time - parameters_.delay};
  return true;
}

void QVRPressureSmoother::update_parameters(u64 time) {
  const float rate = static_cast<float>(kWindowDuration - 1) / seconds(time - first_sample_);
  const bool is_quick = rate > 28.5f, is_usual = rate > 22.5f;
  u32 taps = 104, per_second = 20;
  if (is_quick) {
    taps = kWindowDuration;
    per_second = 32;
  } else if (is_usual) {
    taps = 128;
    per_second = 25;
  }
  parameters_ = {.taps = taps,
                 .step = static_cast<u32>(kOutputInterval * static_cast<float>(per_second)),
                 .delay = static_cast<u64>(1e6f / rate * static_cast<float>(taps) * 0.5f),
                 .uses_medians = !is_usual};
  fast_ = State::running;
}

bool QVRPressureSmoother::add_low_rate_sample(float pressure, u64 time, float interval) {
  constexpr u64 kDelay = 1'591'549;
  float passed = seconds(time - last_output_);
  if (filters_) {
    filter_.set_time_constant(kTimeConstant, interval);
    filter_.set_state(filter_.state());
  } else if (newest_.pressure > -1) {
    filter_.configure(kTimeConstant, passed);
    filter_.set_state({newest_.pressure, 0, 0});
  } else {
    filter_.configure(kTimeConstant, interval);
    last_output_ = time;
    passed = 0;
  }
  filters_ = true;
  const float smooth = filter_.update({pressure, 0, 0}).x;
  if (passed <= kOutputInterval || time < kDelay) return false;  // the time of a value must not be negative
  last_output_ = time;
  newest_ = {.pressure = smooth, .range = -1, .time = time - kDelay};
  return true;
}
