// The attitude of a device that sees two known directions.
#pragma once
#include "hub/motion/maths/quaternion.h"

struct SeenVector {
  Vector3 body, reference;
  float weight;
};
struct TwoVectors {
  QVRQuaternion attitude;
  QVRMatrix3 covariance;
};

// False if the two are too close to each other. The second is met exactly in its direction, the first in its plane.
bool solve_two_vectors(const SeenVector& north, const SeenVector& gravity, TwoVectors& solution);
