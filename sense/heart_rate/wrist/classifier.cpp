#include "sense/heart_rate/wrist/classifier.h"

#include <cmath>

const float WristClassifier::kFilterCoefficients[10] = {1, 0, -1, -1.9585309f, 0.9597079f,  //
                                                        1, 0, -1, -1.7178446f, 0.7634886f};

void WearDetector::decision_ring_reset(u8 windows) {
  capacity_ = windows * kScoresPerWindow;
  count_ = next_ = 0;
  bits_.reset();
}

void WearDetector::set_all_decisions(bool is_worn) {
  count_ = capacity_;
  next_ = 0;
  for (u32 i = 0; i < capacity_; ++i) bits_[i] = is_worn;
}

void WearDetector::change_settings(const WearDetectorSettings& settings) {
  threshold_ = settings.threshold;
  min_percent_ = settings.min_percent;
  decision_ring_reset(settings.windows);
  state_ = kUnknown;
}

WearDetectorSettings WearDetector::settings() const {
  return {static_cast<u8>(threshold_), min_percent_, static_cast<u8>(capacity_ / kScoresPerWindow)};
}

WearDetector::State WearDetector::decision_ring_push(u8 score) {
  bits_[next_] = threshold_ < score;
  next_ = (next_ + 1) % capacity_;
  if (count_ < capacity_) ++count_;
  if (count_ < capacity_)
    state_ = kUnknown;
  else
    state_ = bits_.count() * 100 >= capacity_ * min_percent_ ? kWorn : kNotWorn;
  return state_;
}

bool WristClassifier::add(const float (&acceleration)[3]) {
  constexpr float kScale = 0.010432414f;
  constexpr u32 kWindow = 250;
  const auto& [x, y, z] = acceleration;
  const float value = filter_.step(std::sqrt(x * x + y * y + z * z)) * kScale, distance = value - mean_;
  mean_ += distance / static_cast<float>(++count_);
  squares_ += distance * (value - mean_);
  if (count_ < kWindow) return false;

  variance_ = squares_ / kWindow;
  mean_ = squares_ = 0;
  count_ = 0;
  wear_.push(variance_);
  score_ = wear_.value();
  for (WearDetector& detector : detectors) detector.decision_ring_push(score_);
  if (detectors[1].state() == WearDetector::kNotWorn) detectors[1].set_all_decisions(true);
  return true;
}
