#include "sense/heart_rate/results/signal_quality.h"

#include <algorithm>

float SignalQuality::Filter::step(float x) {
  constexpr float kGain = 0.707107f, kFeedback = 0.41421f;
  if (!has_first_) first_ = x;
  has_first_ = true;
  const float d = x - first_, y = s0_ + kGain * d;
  s0_ = s1_;
  s1_ = -kGain * d + kFeedback * y;
  return y;
}

void SignalQuality::Variance::add(float x, u32 window, bool has_all_windows) {
  Window& now = windows_[current_];
  const float distance = x - now.mean;
  now.mean += distance / static_cast<float>(++now.count);
  now.squares += distance * (x - now.mean);
  if (now.count < window) return;
  if (has_all_windows) {
    const float mean = (windows_[0].mean + windows_[1].mean + windows_[2].mean) / 3;
    float squares = 0;
    for (const Window& part : windows_)
      squares += part.squares + static_cast<float>(window) * (part.mean - mean) * (part.mean - mean);
    variance_ = squares / static_cast<float>(3 * window - 1);
  }
  current_ = (current_ + 1) % 3;
  windows_[current_] = {};
}

void SignalQuality::add(float light, float darkness) {
  const float filtered_light = light_filter_.step(light), filtered_darkness = darkness_filter_.step(darkness);
  ++frames_;
  if (2 * frames_ <= 5 * rate_) return;  // the filters need 2.5 seconds to settle
  const bool has_all_windows = 2 * frames_ >= 35 * rate_;
  light_.add(filtered_light, 5 * rate_, has_all_windows);
  darkness_.add(filtered_darkness, 5 * rate_, has_all_windows);
}

bool SignalQuality::is_strong() const {
  constexpr float kMin = 4096, kRatio = 32;
  return std::max(darkness_.value(), kMin) * kRatio < light_.value();
}
