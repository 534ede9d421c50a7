// How much a watch turns back and forth within a second: even a sleeper's heart moves the wrist, a table doesn't.
#pragma once
#include <optional>

#include "hub/motion/maths/iir_filter.h"
#include "hub/motion/maths/ring_buffer.h"

class CalmMeter {
 public:
  std::optional<float> add(Vector3 rate);  // each second, in radians a second

 private:
  static const QVRIIRCoefficients kLowPass;
  QVRRingBuffer<Vector3, 100> rates_;
};
