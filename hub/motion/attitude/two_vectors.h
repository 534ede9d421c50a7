// Computes a device's attitude from two directions that are known in the reference frame and measured in the device's
// frame.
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

// Computes the attitude. It matches the direction of `gravity` exactly, and the direction of `north` only within the
// plane of both vectors. Returns false if the two directions are too close to each other.
bool solve_two_vectors(const SeenVector& north, const SeenVector& gravity, TwoVectors& solution);
