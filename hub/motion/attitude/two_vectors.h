// Computes a device's attitude from two directions that are known in the reference frame and measured in the device's
// frame.
#pragma once
#include "hub/motion/maths/quaternion.h"

struct MeasuredVector {
  Vector3 body, reference;
  float weight;
};
struct TwoVectorAttitude {
  QVRQuaternion attitude;
  QVRMatrix3 covariance;
};

// Computes the attitude. `gravity` determines the tilt, and `north` only the heading, so errors in the vertical part of
// `north` have no effect. Returns false if the two directions are too close to each other.
bool find_attitude_from_two_vectors(const MeasuredVector& north, const MeasuredVector& gravity,
                                    TwoVectorAttitude& solution);
