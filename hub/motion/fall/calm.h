// Measures how much a watch rotates back and forth within a second. On a sleeper's wrist, the heartbeat already moves
// it; on a table, nothing does.
#pragma once
#include <optional>

#include "hub/motion/maths/iir_filter.h"
#include "hub/motion/maths/ring_buffer.h"

class CalmMeter {
 public:
  std::optional<float> add(Vector3 rate);  // in radians a second; returns a value every second

 private:
  static const QVRIIRCoefficients kLowPass;
  QVRRingBuffer<Vector3, 100> rates_;
};
