// A wrist, and how it moves: the one truth about which all sensors of a device tell. Given is where it is and how it is
// turned at each time; what can be felt there follows from that, so that sensors never contradict each other.
//
//   const soc::Wrist wrist({{soc::Wrist::still, 2}, {soc::Wrist::raised, 0.8}, {soc::Wrist::walking, 10}});
//   wrist.feel(seconds).acceleration
//
// The reference frame has x to the north and z up. A device whose frame is the same lies on its back.
#pragma once
#include <vector>

#include "common/types.h"

namespace soc {

struct Space {
  double x = 0, y = 0, z = 0;
};
struct Turn {  // a unit quaternion, from the device to the reference frame
  double x = 0, y = 0, z = 0, w = 1;
};

class Wrist {
 public:
  enum Movement {
    still,
    walking,  // the arm swings
    raised,   // to the eyes
    lowered,  // until the arm hangs
    falling,  // for a third of a second; then it lies
    running,
    climbing,  // stairs, and down again
    descending,
    forward,     // as to the bar of a bicycle
    cycling,     // the road shakes it
    exercising,  // it pushes and pulls
    fidgeting,   // as at a desk
    tumbling,    // a hard fall, hand first; then the wearer lies there, and breathes
  };
  struct Phase {
    Movement movement;
    double seconds;
    double pace = 1, strength = 1;  // beside the usual one
  };
  struct Pose {
    Space position;  // metres
    Turn orientation;
  };
  struct Feeling {       // in the device's frame
    Space acceleration;  // g, along gravity: (0, 0, -1) on the back, nothing in a fall
    Space rotation;      // radians a second
    Space field;         // microtesla
    double pressure;     // pascals
  };

  explicit Wrist(std::vector<Phase> phases = {}, double start = 0)
      : phases_(std::move(phases)), start_(start) {}

  // At a time in seconds. Before its first phase and after its last one it rests.
  Pose pose(double time) const;
  Feeling feel(double time) const;
  u32 steps(double time) const;  // since the start

 private:
  std::vector<Phase> phases_;
  double start_;  // of the first one
};

Space operator+(Space a, Space b);
Space operator-(Space a, Space b);
Space operator*(double s, Space v);
double norm(Space v);
Turn operator*(Turn a, Turn b);
Turn inverse(Turn q);
Turn turn(Space rotation);  // about its direction, by its length in radians
Space rotation_of(Turn q);  // the other way
Space rotate(Turn q, Space v);

}  // namespace soc
