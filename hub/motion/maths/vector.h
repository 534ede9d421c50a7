// Three-dimensional vectors and matrices in single precision. The order of the operations in each function must not be
// changed, so that results are the same on all platforms.
#pragma once
#include <cmath>
#include <numbers>

#include "common/types.h"

struct Vector3 {
  float x = 0, y = 0, z = 0;

  constexpr float& operator[](u32 axis) { return axis == 0 ? x : axis == 1 ? y : z; }
  constexpr float operator[](u32 axis) const { return axis == 0 ? x : axis == 1 ? y : z; }
  constexpr bool operator==(const Vector3&) const = default;
};

constexpr Vector3 vec3Add(Vector3 a, Vector3 b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr Vector3 vec3Sub(Vector3 a, Vector3 b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr Vector3 vec3Scale(float s, Vector3 v) { return {s * v.x, s * v.y, s * v.z}; }
constexpr Vector3 vec3Negate(Vector3 v) { return {-v.x, -v.y, -v.z}; }
constexpr Vector3 operator+(Vector3 a, Vector3 b) { return vec3Add(a, b); }
constexpr Vector3 operator-(Vector3 a, Vector3 b) { return vec3Sub(a, b); }
constexpr Vector3 operator*(float s, Vector3 v) { return vec3Scale(s, v); }
constexpr Vector3 operator/(Vector3 v, float s) { return {v.x / s, v.y / s, v.z / s}; }
constexpr Vector3 operator-(Vector3 v) { return vec3Negate(v); }
constexpr Vector3& operator+=(Vector3& a, Vector3 b) { return a = a + b; }

constexpr float dot(Vector3 a, Vector3 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline float vec3Norm(Vector3 v) { return std::sqrt(dot(v, v)); }
inline Vector3 vec3Normalize(Vector3 v) { return v / vec3Norm(v); }  // `v` must not be zero
constexpr Vector3 vec3Cross(Vector3 a, Vector3 b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline float maxAbsComponent(Vector3 v) {
  return std::fmax(std::fmax(std::fabs(v.x), std::fabs(v.y)), std::fabs(v.z));
}
inline float angle_between(Vector3 a, Vector3 b) {  // returns radians; both arguments must be unit vectors
  return std::acos(std::fmax(-1, std::fmin(dot(a, b), 1)));
}
inline float sumAbs(Vector3 v) { return std::fabs(v.x) + std::fabs(v.y) + std::fabs(v.z); }

// A 3 x 3 matrix, stored column by column.
struct QVRMatrix3 {
  float at[9]{};

  constexpr float& operator()(u32 row, u32 column) { return at[row + 3 * column]; }
  constexpr float operator()(u32 row, u32 column) const { return at[row + 3 * column]; }
  constexpr Vector3 row(u32 i) const { return {at[i], at[i + 3], at[i + 6]}; }
  constexpr Vector3 column(u32 i) const { return {at[3 * i], at[3 * i + 1], at[3 * i + 2]}; }
  static constexpr QVRMatrix3 identity() { return {{1, 0, 0, 0, 1, 0, 0, 0, 1}}; }
};

constexpr QVRMatrix3 mat3Skew(Vector3 v) { return {{0, v.z, -v.y, -v.z, 0, v.x, v.y, -v.x, 0}}; }
constexpr QVRMatrix3 mat3Outer(Vector3 a, Vector3 b) {
  return {
      {a.x * b.x, a.y * b.x, a.z * b.x, a.x * b.y, a.y * b.y, a.z * b.y, a.x * b.z, a.y * b.z, a.z * b.z}};
}
constexpr Vector3 mat3MulVec(const QVRMatrix3& m, Vector3 v) {
  return {m(0, 0) * v.x + m(0, 1) * v.y + m(0, 2) * v.z, m(1, 0) * v.x + m(1, 1) * v.y + m(1, 2) * v.z,
          m(2, 0) * v.x + m(2, 1) * v.y + m(2, 2) * v.z};
}
QVRMatrix3 mat3Mul(const QVRMatrix3& a, const QVRMatrix3& b);
QVRMatrix3 mat3Add(const QVRMatrix3& a, const QVRMatrix3& b);
QVRMatrix3 mat3Sub(const QVRMatrix3& a, const QVRMatrix3& b);
QVRMatrix3 mat3Scale(const QVRMatrix3& m, float s);
constexpr void mat3Copy(QVRMatrix3& to, const QVRMatrix3& from) { to = from; }
inline QVRMatrix3 operator*(const QVRMatrix3& a, const QVRMatrix3& b) { return mat3Mul(a, b); }
inline QVRMatrix3 operator+(const QVRMatrix3& a, const QVRMatrix3& b) { return mat3Add(a, b); }
inline QVRMatrix3 operator-(const QVRMatrix3& a, const QVRMatrix3& b) { return mat3Sub(a, b); }
inline QVRMatrix3 operator*(float s, const QVRMatrix3& m) { return mat3Scale(m, s); }
constexpr Vector3 operator*(const QVRMatrix3& m, Vector3 v) { return mat3MulVec(m, v); }

// Returns the matrix of a rotation. The direction of the rotation vector is the axis, and its length is the angle in
// radians.
QVRMatrix3 rotationMatrixFromVector(Vector3 rotation);

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kRadiansPerDegree = 0.017453292f;  // radians in a degree
constexpr float kDegreesPerRadian = 57.29578f;     // degrees in a radian
float angleWrap360(float degrees);                 // returns an angle from 0 to below 360
