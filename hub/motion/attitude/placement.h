// Detects how a device is mounted in a vehicle, and which of its axes therefore points forward.
#pragma once
#include "hub/motion/maths/vector.h"

class PlacementInVehicle {
 public:
  void update(Vector3 down);  // `down` is the direction of gravity in the device's frame
  void reset() { *this = {}; }
  // Returns the horizontal axis of the device that points forward, or zero if there is no such axis.
  Vector3 forward_axis(Vector3 down) const;

 private:
  enum Kind : u8 { kUnknown, kFaceUp, kUpright, kRightSideUp, kLeftSideUp, kFaceDown };
  Kind kind_after_rotation_to(Vector3 down) const;

  Kind kind_ = kUnknown, previous_ = kUnknown;
};
