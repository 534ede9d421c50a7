#include "soc/hub/wrist.h"

#include <algorithm>
#include <cmath>

#include "soc/hub/movements.h"

namespace soc {

Vector operator+(Vector a, Vector b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
Vector operator-(Vector a, Vector b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
Vector operator*(double s, Vector v) { return {s * v.x, s * v.y, s * v.z}; }
double norm(Vector v) { return std::hypot(v.x, v.y, v.z); }

Quaternion operator*(Quaternion a, Quaternion b) {
  return {a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y, a.w * b.y - a.x * b.z + a.y * b.w + a.z * b.x,
          a.w * b.z + a.x * b.y - a.y * b.x + a.z * b.w, a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z};
}
Quaternion inverse(Quaternion q) { return {-q.x, -q.y, -q.z, q.w}; }
Quaternion to_quaternion(Vector rotation) {
  const double angle = norm(rotation), s = angle > 0 ? std::sin(angle / 2) / angle : 0.5;
  return {s * rotation.x, s * rotation.y, s * rotation.z, std::cos(angle / 2)};
}
Vector rotation_vector(Quaternion q) {
  const Vector axis{q.x, q.y, q.z};
  const double sine = norm(axis);
  if (sine <= 0) return 2 * axis;
  const double angle = 2 * std::atan2(sine, std::fabs(q.w));
  return (q.w < 0 ? -angle : angle) / sine * axis;
}
Vector rotate(Quaternion q, Vector v) {
  const Quaternion turned = q * Quaternion{v.x, v.y, v.z, 0} * inverse(q);
  return {turned.x, turned.y, turned.z};
}

namespace {
constexpr Vector kMagneticField{20, 0, -44};

double pressure_at(double height) {
  constexpr double kSeaLevel = 101'325, kScale = 44'330.77, kExponent = 0.19026324;
  return kSeaLevel * std::pow(1 - height / kScale, 1 / kExponent);
}

// Mirrors a pose at the vertical plane that separates the left from the right side of the body. The device's y axis is
// mirrored, too, so that the result is a possible orientation.
Wrist::Pose mirrored(const Wrist::Pose& pose) {
  const auto [position, q] = pose;
  return {{position.x, -position.y, position.z}, {-q.x, q.y, -q.z, q.w}};
}
}  // namespace

Wrist::Wrist(std::vector<MovementPhase> phases, double start, WatchPlacement worn)
    : phases_(std::move(phases)), poses_{{{0, 0, 1}, {}}}, floors_{0}, start_(start), placement_(worn) {
  for (const MovementPhase& phase : phases_) {
    poses_.push_back(pose_during(phase, poses_.back(), phase.seconds));
    floors_.push_back(floors_.back() + height_climbed(phase, phase.seconds));
  }
}

Wrist::Pose Wrist::pose(double time) const {
  time -= start_;
  std::size_t i = 0;
  for (; i < phases_.size() && time > phases_[i].seconds; ++i) time -= phases_[i].seconds;
  Pose pose = poses_[i];
  double floor = floors_[i];
  if (i < phases_.size() && time > 0) {
    pose = pose_during(phases_[i], pose, time);
    floor += height_climbed(phases_[i], time);
  }
  pose.position.z += floor;
  // The calculated pose is that of a watch on the right arm with the crown on the left.
  if (placement_.arm == WatchPlacement::left) pose = mirrored(pose);
  if (placement_.arm == placement_.crown) pose.orientation = pose.orientation * Quaternion{0, 0, 1, 0};
  return pose;
}

Wrist::Readings Wrist::readings_at(double time) const {
  constexpr double kStep = 1e-3;
  const Pose before = pose(time - kStep), now = pose(time), after = pose(time + kStep);
  const Vector acceleration =
      1 / (kStep * kStep) * ((after.position - now.position) - (now.position - before.position));
  const Quaternion to_device = inverse(now.orientation);
  return {1 / kGravity * rotate(to_device, Vector{0, 0, -kGravity} - acceleration),
          1 / (2 * kStep) * rotation_vector(inverse(before.orientation) * after.orientation),
          rotate(to_device, kMagneticField), pressure_at(now.position.z)};
}

Wrist::Movement Wrist::movement(double time) const {
  time -= start_;
  if (time < 0) return still;
  for (const MovementPhase& phase : phases_) {
    if (time < phase.seconds) return phase.movement;
    time -= phase.seconds;
  }
  return still;
}

u32 Wrist::step_count(double time) const {
  time -= start_;
  u32 steps = 0;
  for (const MovementPhase& phase : phases_) {
    if (time <= 0) break;
    steps += static_cast<u32>(std::min(time, phase.seconds) * steps_per_second(phase));
    time -= phase.seconds;
  }
  return steps;
}

}  // namespace soc
