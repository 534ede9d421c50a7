// The sphere on whose surface points lie. For a compass that was turned in all directions its radius is the earth's
// field, and its centre the device's own.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

using CompassPoints = QVRRingBuffer<Vector3, 256>;

struct Sphere {
  Vector3 centre;
  float radius = 0;          // 0: there is none
  float squared_errors = 0;  // the sum
};
Sphere fit_sphere(const CompassPoints& points);  // to at least four
