// Stores the times of hard impacts. Impacts in quick succession count as one.
#pragma once
#include "hub/motion/fall/monitor.h"

class ImpactPeakFinder {
 public:
  void add(float magnitude, u64 time, QVRRingBuffer<ImpactPeak, 10>& peaks) {
    constexpr float kHard = 9;  // in g
    if (before_ >= kHard && before_ >= magnitude && before_ >= earlier_)
      add_candidate({before_time_, before_}, peaks);
    earlier_ = before_;
    before_ = magnitude;
    before_time_ = time;
    if (candidate_.magnitude && time > candidate_.time + kMinPeakDistance) {
      peaks.push(candidate_);
      candidate_ = {};
    }
  }

 private:
  static constexpr u64 kMinPeakDistance = 100'000;

  void add_candidate(const ImpactPeak& peak, QVRRingBuffer<ImpactPeak, 10>& peaks) {
    const bool is_another = candidate_.magnitude && peak.time > candidate_.time + kMinPeakDistance;
    if (is_another) peaks.push(candidate_);
    if (is_another || peak.magnitude > candidate_.magnitude) candidate_ = peak;
  }

  float before_ = 0, earlier_ = 0;
  u64 before_time_ = 0;
  ImpactPeak candidate_;
};
