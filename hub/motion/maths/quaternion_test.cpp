#include "hub/motion/maths/quaternion.h"

#include <gtest/gtest.h>

namespace {
void expect_near(Vector3 found, Vector3 expected) {
  for (u32 axis = 0; axis < 3; ++axis) EXPECT_NEAR(found[axis], expected[axis], 1e-6f) << "axis " << axis;
}

TEST(Quaternion, RotatesAboutTheRotationVector) {
  const QVRQuaternion quarter = quatFromRotationVector({0, 0, kPi / 2});
  EXPECT_EQ(quatFromRotationVector({}), quatIdentity());
  EXPECT_FLOAT_EQ(quarter.z, std::sqrt(0.5f));
  expect_near(quatRotate(quarter, {1, 0, 0}), {0, 1, 0});
  expect_near(rotationMatrixFromVector({0, 0, kPi / 2}) * Vector3{1, 0, 0}, {0, 1, 0});
}

// Composition must give the same result as the product of the rotation matrices.
TEST(Quaternion, ComposesIncrementsInTheDeviceFrame) {
  const Vector3 first{0.3f, -1.1f, 0.4f}, then{-0.2f, 0.1f, 0.9f}, v{1, 2, 3};
  const QVRQuaternion q = quatCompose(quatFromRotationVector(then), quatFromRotationVector(first));
  expect_near(quatRotate(q, v), rotationMatrixFromVector(first) * (rotationMatrixFromVector(then) * v));
  expect_near(quatToMatrix(q, 1) * quatRotate(q, v), v);
  expect_near(quatRotate(quatCompose(q, quatConjugate(q)), v), v);
  expect_near(quatDownAxis(q), quatToMatrix(q, 1) * Vector3{0, 0, -1});
  expect_near(quatFirstAxis(q), quatToMatrix(q, 1) * Vector3{1, 0, 0});
}

TEST(Quaternion, NormalizationDoesNotChangeUnitQuaternions) {
  const QVRQuaternion nearly{0.6f, 0, 0, std::nextafter(0.8f, 1.f)};
  EXPECT_EQ(quatNormalize(nearly), nearly);
  EXPECT_EQ(quatNormalize({0, 0, 0, 0}), quatIdentity());
  EXPECT_EQ(quatNormalize({0, 0, 0, 2}), quatIdentity());
}

TEST(Angle, IsWrappedToLessThan360Degrees) {
  const struct {
    float degrees, wrapped;
  } cases[] = {{0, 0}, {360, 0}, {-90, 270}, {725, 5}, {-1e-9f, 0}, {359.5f, 359.5f}, {-3600, 0}};
  for (const auto [degrees, wrapped] : cases) EXPECT_EQ(angleWrap360(degrees), wrapped) << degrees;
}
}  // namespace
