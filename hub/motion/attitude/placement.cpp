#include "hub/motion/attitude/placement.h"

void PlacementInVehicle::update(Vector3 down) {
  const Kind next = kind_after_rotation_to(down);
  if (next != kind_) previous_ = kind_;
  kind_ = next;
}

// Returns the device's new orientation. The current orientation is kept until another one fits clearly better.
PlacementInVehicle::Kind PlacementInVehicle::kind_after_rotation_to(Vector3 down) const {
  constexpr float kClearly = 0.88294759f, kAtLeast = 0.5f;  // cosines of 28 and 60 degrees
  const float y = std::fabs(down.y), z = std::fabs(down.z), most = maxAbsComponent(down);
  const Kind flat = down.z > 0 ? kFaceDown : kFaceUp, sideways = down.x > 0 ? kLeftSideUp : kRightSideUp;
  const Kind on_edge = y == most ? kUpright : sideways;
  switch (kind_) {
    case kUnknown: return z == most ? flat : on_edge;
    case kFaceUp:
    case kFaceDown: return z != most && z < kClearly ? on_edge : kind_;
    case kUpright:
      if (z == most && z > kAtLeast) return flat;
      return y < kAtLeast && y != most ? sideways : kUpright;
    default:
      if (z == most && z > kAtLeast) return flat;
      return y > kClearly && y == most ? kUpright : sideways;
  }
}

Vector3 PlacementInVehicle::forward_axis(Vector3 down) const {
  Vector3 axis{0, 0, -1};
  if (kind_ == kFaceUp || kind_ == kFaceDown)
    axis = previous_ == kRightSideUp  ? Vector3{1, 0, 0}
           : previous_ == kLeftSideUp ? Vector3{-1, 0, 0}
                                      : Vector3{0, 1, 0};
  const Vector3 level = axis - dot(down, axis) * down;
  return vec3Norm(level) > 0 ? vec3Normalize(level) : Vector3{};
}
