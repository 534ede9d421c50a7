// Computes a device's attitude from two known directions that it measures.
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

// Returns false if the two directions are too close to each other. The solution matches the direction of `gravity`
// exactly, and that of `north` only within their common plane.
bool solve_two_vectors(const SeenVector& north, const SeenVector& gravity, TwoVectors& solution);
