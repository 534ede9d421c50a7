// Unit quaternions. An attitude turns vectors of the device into those of the reference frame, whose z axis points up.
#pragma once
#include "hub/motion/maths/vector.h"

struct QVRQuaternion {
  float x = 0, y = 0, z = 0, w = 1;
  constexpr bool operator==(const QVRQuaternion&) const = default;
};

constexpr QVRQuaternion quatIdentity() { return {}; }
QVRQuaternion quatNormalize(QVRQuaternion q);
QVRQuaternion quatCompose(QVRQuaternion a, QVRQuaternion b);  // b and then, in its frame, a: the product b a
QVRQuaternion quatConjugate(QVRQuaternion q);
QVRQuaternion quatFromRotationVector(Vector3 rotation);

QVRMatrix3 quatToMatrix(QVRQuaternion q, float sign);  // -1: from the device to the reference frame, 1: back
Vector3 quatRotate(QVRQuaternion q, Vector3 v);
Vector3 quatDownAxis(QVRQuaternion q);   // where the device sees "down"
Vector3 quatFirstAxis(QVRQuaternion q);  // and the reference frame's x axis
