// How fast the device has gone up or down within the last seconds.
#pragma once
#include "hub/motion/maths/order.h"

class ClimbRates {
 public:
  void add(float altitude);  // some three times a second; metres
  void clear() { *this = {}; }
  float largest() const { return rates_.count() ? rates_.maxFrom(0) : 0; }  // metres a second

 private:
  static constexpr u32 kAltitudes = 6, kSlopes = kAltitudes * (kAltitudes - 1) / 2;

  QVRRingBuffer<float, kAltitudes> altitudes_;
  QVRRingBuffer<float, 15> rates_;
};
