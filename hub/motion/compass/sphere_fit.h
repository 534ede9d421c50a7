// Fits a sphere to points on its surface. For a compass that was turned in all directions, the radius is the strength
// of the earth's field, and the centre is the device's own field.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

using CalibrationPoints = QVRRingBuffer<Vector3, 256>;

struct Sphere {
  Vector3 centre;
  float radius = 0;          // 0: no sphere was found
  float squared_errors = 0;  // sum of the squared distances of the points from the surface
};
Sphere fit_sphere(const CalibrationPoints& points);  // needs at least four points
