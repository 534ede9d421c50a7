// Measures how much a watch rotates back and forth within a second. Even the heartbeat moves a watch on a sleeper's
// wrist, whereas a watch on a table does not move at all.
#pragma once
#include <optional>

#include "hub/motion/maths/iir_filter.h"
#include "hub/motion/maths/ring_buffer.h"

class RotationVariationMeter {
 public:
  std::optional<float> add(Vector3 rate);  // `rate` in radians a second; returns a value every second

 private:
  static const QVRIIRCoefficients kLowPassFilter;
  QVRRingBuffer<Vector3, 100> rates_;
};
