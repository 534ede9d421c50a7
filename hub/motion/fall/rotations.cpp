#include "hub/motion/fall/rotations.h"

#include <algorithm>

namespace {

float seconds(u64 from, u64 to) { return static_cast<float>(static_cast<s64>(to - from)) / 1e6f; }
}  // namespace

std::optional<EventWindow> RotationTracker::add(Vector3 axis, u64 time) {
  // Squared distance of two unit vectors that differ by two degrees.
  constexpr float kMinStep = 0.0012184697f;
  if (pointings_.count()) {
    const Vector3 step = axis - pointings_.newest().axis;
    if (dot(step, step) <= kMinStep) return {};
  }
  pointings_.push({axis, time});
  if (pointings_.is_full()) update_turn();
  return find_turn_window();
}

void RotationTracker::update_turn() {
  // A turn ends when its direction changes by 120 degrees (cosine -0.5). `kMaxLength` is its longest duration in
  // seconds.
  constexpr float kSameDirection = -0.5f, kMaxLength = 1;
  const auto direction = [&](u32 from, u32 to) {
    return vec3Normalize(pointings_.at(to).axis - pointings_.at(from).axis);
  };
  if (dot(direction(2, 4), direction(0, 2)) <= kSameDirection) {
    finish_turn();
    return;
  }
  const ArmDirection& middle = pointings_.at(2);
  if (!count_) {
    start_ = middle;
    count_ = 1;
  } else if (seconds(start_.time, pointings_.newest().time) < kMaxLength) {
    end_ = middle;
    ++count_;
  }
}

void RotationTracker::finish_turn() {
  constexpr float kMinTurn = 0.9925462f;  // cosine of 7 degrees
  if (count_ >= 2 && dot(start_.axis, end_.axis) <= kMinTurn) {
    const Vector3 from = vec3Normalize(start_.axis), to = vec3Normalize(end_.axis);
    turns_.push({start_.time, end_.time, angle_between(from, to), vec3Normalize(vec3Cross(from, to))});
  }
  count_ = 0;
}

EventWindow RotationTracker::find_turn_window() const {
  EventWindow window;
  if (!turns_.is_full()) return window;
  const Turn &e0 = turns_.at(0), &e1 = turns_.at(1), &e2 = turns_.at(2), &e3 = turns_.at(3);
  const auto lasts_like = [](const Turn& a, const Turn& b) {
    return std::fabs(a.seconds() - b.seconds()) < 0.2f;
  };
  const auto turns_like = [](const Turn& a, const Turn& b) {
    return std::fabs(a.angle - b.angle) < 40 * kRadiansPerDegree;
  };
  const auto is_upright = [](const Turn& turn) {
    return std::fabs(std::asin(turn.axis.z)) > 60 * kRadiansPerDegree;
  };
  const bool is_even = lasts_like(e3, e1) && lasts_like(e2, e0), is_quick = seconds(e1.start, e3.end) < 3;

  if (is_upright(e3) && is_upright(e2) && is_even && is_quick)
    window = {e0.start, e1.end, EventWindow::kUprightRotations};
  const bool has_same_axes = angle_between(e3.axis, e1.axis) < 15 * kRadiansPerDegree &&
                             angle_between(e2.axis, e0.axis) < 15 * kRadiansPerDegree;
  if (has_same_axes && is_quick && seconds(e0.start, e2.end) < 3 && turns_like(e3, e1) &&
      turns_like(e2, e0) && is_even)
    window = {e0.start, e3.end, static_cast<u8>(window.flags | EventWindow::kRegularRotations)};
  return window;
}
