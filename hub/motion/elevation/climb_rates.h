// Measures how fast the device went up or down during the last seconds.
#pragma once
#include "hub/motion/maths/order.h"

class ClimbRateHistory {
 public:
  void add(float altitude);  // `altitude` in metres; must be called about three times a second
  void clear() { *this = {}; }
  float max_rate() const { return rates_.count() ? rates_.maxFrom(0) : 0; }  // in metres a second

 private:
  static constexpr u32 kAltitudeCount = 6, kSlopeCount = kAltitudeCount * (kAltitudeCount - 1) / 2;

  QVRRingBuffer<float, kAltitudeCount> altitudes_;
  QVRRingBuffer<float, 15> rates_;
};
