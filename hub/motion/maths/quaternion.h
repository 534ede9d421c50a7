// Unit quaternions. An attitude rotates vectors from the device's frame to the reference frame, whose z axis points up.
#pragma once
#include "hub/motion/maths/vector.h"

struct QVRQuaternion {
  float x = 0, y = 0, z = 0, w = 1;
  constexpr bool operator==(const QVRQuaternion&) const = default;
};

constexpr QVRQuaternion quatIdentity() { return {}; }
QVRQuaternion quatNormalize(QVRQuaternion q);
// Returns the quaternion product b a, which rotates a vector first by `a` and then by `b`.
QVRQuaternion quatCompose(QVRQuaternion a, QVRQuaternion b);
QVRQuaternion quatConjugate(QVRQuaternion q);
QVRQuaternion quatFromRotationVector(Vector3 rotation);

// Returns the rotation as a matrix. `sign` is -1 to rotate from the device's frame to the reference frame, and 1 for
// the opposite direction.
QVRMatrix3 quatToMatrix(QVRQuaternion q, float sign);
Vector3 quatRotate(QVRQuaternion q, Vector3 v);
Vector3 quatDownAxis(QVRQuaternion q);   // the direction of "down" in the device's frame
Vector3 quatFirstAxis(QVRQuaternion q);  // the reference frame's x axis in the device's frame
