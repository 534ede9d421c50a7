// How a device is mounted in a vehicle, and which way it therefore looks.
#pragma once
#include "hub/motion/maths/vector.h"

class Placement {
 public:
  void update(Vector3 down);  // as the device sees it
  void reset() { *this = {}; }
  Vector3 forward_axis(Vector3 down) const;  // of the device, level; nothing if none is

 private:
  enum Kind : u8 { kUnknown, kOnItsBack, kUpright, kRightUp, kLeftUp, kOnItsFace };
  Kind after(Vector3 down) const;

  Kind kind_ = kUnknown, previous_ = kUnknown;
};
